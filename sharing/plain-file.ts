import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type LibraryContext, requireUnchangedAccount } from '../account/library-context';
import type { RequestHandlers } from '../core/operation';
import type { Settings } from '../core/settings-values';
import { meetingMediaIn } from '../library/meeting-folders';
import type { MeetingView } from '../library/meeting-view';
import type { Recordings } from '../library/recordings';
import { ensureLocal, moveOver, statOf } from '../library/storage';
import { baseNameFor } from './file-names';
import type { sharingOperations } from './operations';
import { meetingMedia, type PlainCopy, withPlain, withPlainCopy } from './recording-copy';
import type { SharesUnderWay } from './shares-under-way';

type Outside = {
  settings: () => Settings;
  libraryContext: () => LibraryContext;
  recordings: Pick<Recordings, 'recordingRowById' | 'rowToShare'>;
  findMeeting: (id: string) => Promise<MeetingView | null>;
  underWay: SharesUnderWay;
  /** The folder in which the user keeps films. */
  folder: () => string;
  revealFile: (path: string) => Promise<void>;
  /** Whether a recorder is open or about to open. */
  recorderIsUp: () => boolean;
};

/** Whether the path has a file that must stay. One of the same size is taken for an earlier copy of the same film. */
function isAnotherFile(path: string, { size }: PlainCopy): boolean {
  const found = statOf(path);
  return found !== undefined && found.size !== size;
}

/**
 * The files in the library are encrypted. This saves a film or a sound that every program can play, and shows the user
 * where it is.
 */
export function createPlainFiles(parts: Outside) {
  const { settings, libraryContext, recordings, underWay } = parts;

  async function saveFile(id: string, signal: AbortSignal): Promise<string> {
    const began = libraryContext();
    const place = { ...settings() };
    const keepAs = (baseName: string) => async (copy: PlainCopy) => {
      requireUnchangedAccount(libraryContext, began);
      const { path, extension } = copy;
      const named = join(parts.folder(), baseName);
      let saved = named + extension;
      for (let extra = 2; isAnotherFile(saved, copy); extra += 1) saved = `${named}-${extra}${extension}`;
      ensureLocal(saved);
      const isNew = !statOf(saved);
      await moveOver(path, saved);
      // Moving a file to another disk takes a while, and the user may have cancelled meanwhile.
      if (signal.aborted && isNew) await rm(saved);
      signal.throwIfAborted();
      // Saving can take minutes. In a call that has begun meanwhile, others may see the screen, and the names of the files.
      if (parts.recorderIsUp()) return basename(saved);
      // Some desktops have no program that shows files.
      await parts.revealFile(saved).catch((error) => console.warn('tavlo: the saved film', error));
      return basename(saved);
    };
    const meeting = (await recordings.recordingRowById(id)) ? null : await parts.findMeeting(id);
    if (meeting) {
      const media = meetingMedia(meetingMediaIn(meeting.folder_path));
      return withPlain(id, media, signal, keepAs(baseNameFor(meeting)));
    }
    const row = await recordings.rowToShare(id);
    return withPlainCopy(place, row, signal, keepAs(baseNameFor(row)));
  }

  return {
    saveFile: (id) => underWay.run(id, (signal) => saveFile(id, signal), { isOwnCopy: true }),
  } satisfies Partial<RequestHandlers<typeof sharingOperations>>;
}
