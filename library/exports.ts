import { randomUUID } from 'node:crypto';
import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { explainedDiskFailure } from '../core/disk-failure';
import { type PostedFile, pathOfPosted } from '../core/posted-file';
import type { QuitBlockers } from '../core/quit-blockers';
import { readJsonRecord, writeStateFileSync } from '../core/state-file';
import { codeOf, userError } from '../core/user-error';
import { workingFolder } from '../core/working-folder';
import { exportMark } from './current-export';
import { ensureLocal } from './folders';
import { type ExportFrame, exportFilm, type Voice } from './media/export-film';
import { CONCURRENCY } from './media/library-mp4';
import { mediaPathOf } from './media/media-url';
import type { NarrationSection } from './narration';
import type { RecordingEdits } from './recording-edits';
import type { RecordingAnnotation, RecordingRow, RecordingView } from './recording-view';
import type { Recordings } from './recordings';
import type { Hold, Job } from './run-work';
import { safeFileId } from './safe-file-id';
import { copyDecrypted, playbackTarget, type StorageSettings } from './storage';

/** What a page has drawn for an export. */
export type ExportDrawing = ExportFrame & {
  annotations: RecordingAnnotation[];
  /** Which of the pictures to show over the film, and from which time on. */
  shown: { picture: number; startMs: number }[];
};

export type ExportNews =
  | { state: 'running'; atMs: number; lengthMs: number }
  | { state: 'failed'; sentence: string }
  /** `exportedBefore`: the recording was changed while the export was being made. */
  | { state: 'exported' | 'exportedBefore' | 'cancelled' };

/**
 * Only finished exports are saved to disk: the next start can store them, but it doesn't have the drawings to make one.
 * `made.of` is the fingerprint of what the export contains.
 */
type ExportJob = Job & { drawing?: ExportDrawing; folder?: string; made?: { path: string; of: string } };

const FAILED = 'Could not export this recording.';

export type Exports = ReturnType<typeof createExports>;

type Outside = {
  userData: string;
  recordings: Recordings;
  edits: Pick<RecordingEdits, 'storeExport' | 'listNarration'>;
  settings: () => StorageSettings;
  whenNoCapture: () => Promise<void>;
  quitBlockers: Pick<QuitBlockers, 'during'>;
  tell: (recordingId: string, news: ExportNews) => unknown;
  onUpdated: (recording: RecordingView) => void;
};

/**
 * Exports films with their drawings and voices. An export belongs to the account in which it began. If another account
 * signs in meanwhile, it is finished anyway, and stored when its own account is back.
 */
export function createExports({
  userData,
  recordings,
  edits,
  settings,
  whenNoCapture,
  quitBlockers,
  ...given
}: Outside) {
  const { tell, onUpdated } = given;
  const notes = join(userData, 'exports.json');
  const noted = () => (readJsonRecord(notes) ?? {}) as Record<string, ExportJob>;
  const folderOf = (id: string, ...names: string[]) => workingFolder('exports', safeFileId(id), ...names);
  /** Recordings whose export the windows show as running, until they are told that it has ended. */
  const awaited = new Set<string>();
  /** Exports that must not start any more: the user has cancelled them while a page was still sending their pictures. */
  const cancelled = new Set<string>();
  function tellEnd(id: string, news: ExportNews) {
    awaited.delete(id);
    tell(id, news);
  }

  const jobs = recordings.work.add<ExportJob, RecordingRow>('export', {
    atOnce: CONCURRENCY,
    load: () => Object.values(noted()),
    drop(id) {
      // The user has cancelled the export, or the recording is gone.
      if (awaited.has(id)) tellEnd(id, { state: 'cancelled' });
      rmSync(folderOf(id), { recursive: true, force: true });
      const { [id]: known, ...others } = noted();
      if (!known) return;
      rmSync(known.made?.path ?? '', { force: true });
      writeStateFileSync(notes, JSON.stringify(others));
    },
    find: async ({ id }) => recordings.withFilm(await recordings.rowToChange(id)),
    run,
    ended(job, error) {
      if (!error) return;
      tellEnd(job.id, { state: 'failed', sentence: sentenceOf(error) });
      // The user has been told. Forget the export, so that they can start another one.
      if (!job.made) jobs.forget(job.id);
    },
  });

  async function run(job: ExportJob, hold: Hold<RecordingRow>) {
    const { id, accountId } = job;
    if (!existsSync(job.made?.path ?? '')) {
      // The finished export of an earlier run was deleted.
      if (!job.drawing) throw userError('NOT_EXPORTED', FAILED);
      job.made = await make(job, job.drawing, hold);
      // The folder can contain a decrypted copy of an encrypted film.
      rmSync(folderOf(id), { recursive: true, force: true });
      job.drawing = undefined;
      writeStateFileSync(notes, JSON.stringify({ ...noted(), [id]: { id, accountId, made: job.made } }));
    }
    hold.check();
    const view = await edits.storeExport(hold.context, id, job.made?.path ?? '', job.made?.of ?? '');
    if (view) onUpdated(view);
    const { hasCurrentExport } = await recordings.rowToShare(id);
    tellEnd(id, { state: hasCurrentExport ? 'exported' : 'exportedBefore' });
  }

  /** Makes the film. Cancelling doesn't wait for FFmpeg, because a drive that hangs may never respond. */
  async function make(job: ExportJob, drawing: ExportDrawing, hold: Hold<RecordingRow>) {
    const stop = new AbortController();
    const { signal } = hold;
    const givenUp = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => {
        if (codeOf(signal.reason) === 'ACCOUNT_CHANGED') return;
        stop.abort(signal.reason);
        reject(signal.reason);
      });
    });
    const made = Promise.race([whenNoCapture().then(() => makeFilm(job, drawing, hold, stop.signal)), givenUp]);
    quitBlockers.during('export', made);
    return made;
  }

  async function makeFilm(job: ExportJob, drawing: ExportDrawing, hold: Hold<RecordingRow>, signal: AbortSignal) {
    for (;;) {
      const row = await hold.current();
      const film = recordings.recordingFile(row);
      try {
        return await makeOf(row, job, drawing, hold.context.folder, signal);
      } catch (error) {
        // If the film was converted to MP4 meanwhile, try again with the new file.
        if (signal.aborted || recordings.recordingFile(await hold.current()) === film) throw error;
      }
    }
  }

  async function makeOf(
    row: RecordingRow,
    { folder = '' }: ExportJob,
    { annotations, shown, ...frame }: ExportDrawing,
    library: string,
    signal: AbortSignal,
  ) {
    const narration = await edits.listNarration(row.id);
    const [film, voiceover] = await Promise.all(
      (['video', 'voiceover'] as const).map((part) => mediaIn(row, part, folder, library)),
    );
    if (!film) throw userError('NOT_ON_THIS_DEVICE', 'This capture is not on this device.');
    const mixOriginal = Boolean(row.mix_original);
    const content = { annotations, narration, voiceover_key: row.voiceover_key ?? '', mix_original: mixOriginal };
    const of = exportMark(row.id, content, film);
    // Make the export on the drive where it will be stored, which needs the space anyway.
    const path = join(library, 'exports', `.${safeFileId(row.id)}-${randomUUID()}.mp4`);
    const destination = `${path}.tavlo-part`;
    ensureLocal(path);
    try {
      await exportFilm({
        film,
        toldMs: row.duration_ms ?? 0,
        frame,
        overlays: shown.map(({ picture, startMs }) => ({ path: pictureIn(folder, picture), startMs })),
        withOwnSound: !voiceover || mixOriginal,
        tracks: [heardOf(narration), voiceover ? [{ path: voiceover, startMs: 0, fromMs: 0 }] : []],
        destination,
        folder,
        signal,
        onTime(atMs, lengthMs) {
          if (!signal.aborted) tell(row.id, { state: 'running', atMs, lengthMs });
        },
      });
      renameSync(destination, path);
      return { path, of };
    } finally {
      rmSync(destination, { force: true });
    }
  }

  /**
   * Returns the path of a film or voiceover, or an empty string if there is none. Earlier versions stored some only
   * online: those are downloaded first.
   */
  async function mediaIn(
    row: RecordingRow,
    part: 'video' | 'voiceover',
    folder: string,
    library: string,
  ): Promise<string> {
    const target = await playbackTarget({ ...settings(), localBucket: library }, row, part);
    if (target?.kind !== 'url') return target?.path ?? '';
    const copy = join(folder, part);
    await copyDecrypted(target, copy);
    return copy;
  }

  return {
    /** Starts an export. Windows are told about its progress. */
    async saveExport(
      recordingId: string,
      pictures: PostedFile[],
      drawing: ExportDrawing,
      exportId: string,
    ): Promise<void> {
      if (cancelled.delete(exportId)) return;
      const { width, height, fps, videoBitsPerSecond } = drawing;
      // These values go into FFmpeg's arguments.
      if (![width, height, fps, videoBitsPerSecond].every(Number.isFinite)) throw new Error('An export has no size.');
      const folder = folderOf(recordingId, randomUUID());
      // Don't await anything before the export starts: it belongs to the account that is signed in at that moment.
      for (const [index, picture] of pictures.entries()) renameSync(pathOfPosted(picture), pictureIn(folder, index));
      awaited.add(recordingId);
      // Windows are told about failures as well.
      jobs.start({ id: recordingId, drawing, folder }).catch(() => {});
    },

    /** `exportId` is only needed if the export may not have started yet. */
    cancelExport(recordingId: string, exportId?: string): void {
      if (exportId) cancelled.add(exportId);
      if (jobs.has(recordingId)) jobs.forget(recordingId);
    },
  };
}

const pictureIn = (folder: string, index: number) => join(folder, `picture-${Number(index)}.png`);

/** Where several sections overlap, only the first one is heard, as in the player. */
function heardOf(sections: NarrationSection[]): Voice[] {
  let takenMs = 0;
  return sections.flatMap(({ url, startMs, durationMs }) => {
    const [fromMs, endMs] = [Math.max(0, takenMs - startMs), startMs + durationMs];
    if (durationMs <= fromMs) return [];
    takenMs = endMs;
    return [{ path: mediaPathOf(url), startMs: startMs + fromMs, fromMs, durationMs: durationMs - fromMs }];
  });
}

function sentenceOf(error: unknown): string {
  const known = explainedDiskFailure(error) as Error & { syscall?: string };
  return codeOf(known) && !known.syscall ? known.message : FAILED;
}
