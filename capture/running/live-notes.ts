import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { formatClock } from '../../core/format-clock';
import { createRecordQueues } from '../../core/serial-queue';
import { writeStateFile } from '../../core/state-file';
import { userError } from '../../core/user-error';
import type { Picture } from '../../platform';
import type { CapturePush, RecorderState } from '../recorder/recorder-state';
import { adoptAiSession, savingAiSession } from './find-capture';
import type { CaptureSession, FoundSession } from './running-capture';
import type { RunningCaptures } from './running-captures';
import { liveNotesPath } from './screen-staging';

export type NoteSnapshotRequest = { id?: string; elapsedMs?: number; jpeg?: Uint8Array };
export type NoteSnapshot = { name: string; elapsedMs: number; stamp: string };
/** The snapshot for the page where the user writes notes, with the picture as a data URL. */
export type ShownNoteSnapshot = NoteSnapshot & { dataUrl: string };

const JPEG_QUALITY = 82;

type Outside = {
  running: Pick<RunningCaptures, 'sessions' | 'findLiveSession'>;
  /** Takes a picture of the screen or window that is being recorded. */
  captureRecordedScreenStill: () => Promise<Picture>;
  /** Shows on the screen that a picture was taken. */
  flashCaptureEdges: () => void;
  state: Pick<RecorderState, 'mainWindow'>;
  bridge: { push: CapturePush };
};

/** Prepares a picture taken during a capture for the page that shows the capture. */
export const shownPicture = (name: string, elapsedMs: number, jpeg: Uint8Array): ShownNoteSnapshot => ({
  name,
  elapsedMs,
  stamp: formatClock(elapsedMs),
  dataUrl: `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`,
});

/** Handles the notes and pictures that the user adds during a capture. */
export function createLiveNotes({ running, state, bridge, ...screen }: Outside) {
  const numbers = new WeakMap<CaptureSession, number>();
  /** The capture whose notes were read or written last. */
  let latest: CaptureSession | null = null;
  /** Writes the snapshots and notes of a capture in the order in which they came. */
  const inTurn = createRecordQueues();

  const notedSession = (): FoundSession | null =>
    running.findLiveSession() ?? adoptAiSession(running.sessions, undefined);

  /**
   * Returns the capture that typed notes go to. Unlike files, notes are still taken while a capture for AI is being
   * saved.
   */
  function writtenSession(): FoundSession | null {
    const found = notedSession() ?? savingAiSession(running.sessions);
    if (found) latest = found.session;
    return found;
  }

  /** Also writes the notes to the disk, in case the program ends before it can store them in the library. */
  async function keepNotes(session: CaptureSession) {
    if (session.closing) return;
    await writeStateFile(liveNotesPath(session.dir), session.userNotes).catch((error) =>
      console.warn('tavlo: could not keep the notes of the running capture', error),
    );
  }

  async function stillJpeg(): Promise<Uint8Array> {
    const still = await screen.captureRecordedScreenStill();
    if (still.empty) throw userError('STILL_FAILED', 'Could not capture the selected screen or window.');
    return still.jpeg(JPEG_QUALITY);
  }

  return {
    /** Returns the capture that the user's notes and files go to. */
    notedSession,
    getLiveNotes: (): string => writtenSession()?.session.userNotes ?? '',

    /** Returns false if the notes are lost although the user may want them. */
    async setLiveNotes(notes: string | undefined): Promise<boolean> {
      const found = writtenSession();
      // If the user deletes a capture while writing a note, the page still sends the note when it closes. Otherwise, the
      // main window would show its text until the user closes the message.
      if (!found) return latest?.ending === 'cancel';
      found.session.userNotes = notes ?? '';
      await inTurn(found.id, () => keepNotes(found.session));
      return true;
    },

    async appendNoteSnapshot(request: NoteSnapshotRequest): Promise<NoteSnapshot> {
      const named = request.id ? running.sessions.get(request.id) : undefined;
      const found = named && request.id ? { id: request.id, session: named } : notedSession();
      const notRecording = () => userError('NOT_RECORDING', 'Start a recording to snapshot into notes.');
      if (!found) throw notRecording();
      const { id, session } = found;
      // Two snapshots at once must not take the same name.
      const number = (numbers.get(session) ?? session.noteShots.length) + 1;
      numbers.set(session, number);

      const jpeg = request.jpeg?.byteLength ? request.jpeg : await stillJpeg();
      // A late snapshot must not create the folder of a discarded capture again.
      if (running.sessions.get(id) !== session || session.closing) throw notRecording();
      const name = `note-${String(number).padStart(3, '0')}.jpg`;
      const folder = join(session.dir, 'note-shots', id);
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      const file = join(folder, name);
      const elapsedMs = Number(request.elapsedMs) || 0;
      const stamp = formatClock(elapsedMs);
      const rel = `note-shots/${id}/${name}`;
      await inTurn(id, async () => {
        await writeStateFile(file, jpeg);
        session.noteShots.push({ name, file, elapsedMs, rel });
        session.userNotes += `\n![Snapshot ${stamp}](${rel})\n`;
        await keepNotes(session);
      });
      bridge.push(state.mainWindow, 'onLiveNotes', session.userNotes);
      bridge.push(state.mainWindow, 'onLiveNoteShot', shownPicture(name, elapsedMs, jpeg));
      screen.flashCaptureEdges();
      return { name, elapsedMs, stamp };
    },
  };
}
