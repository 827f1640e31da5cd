import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { type LibraryContext, requireBound } from '../account/library-context';
import type { RequestHandlers } from '../core/operation';
import type { Settings } from '../core/settings-values';
import type { Recordings } from '../library/recordings';
import { ensureLocal, moveOver, statOf } from '../library/storage';
import { baseNameFor } from './file-names';
import type { sharingOperations } from './operations';
import { withPlainCopy } from './recording-copy';
import type { SharesUnderWay } from './shares-under-way';

type Outside = {
  settings: () => Settings;
  libraryContext: () => LibraryContext;
  recordings: Pick<Recordings, 'rowToShare'>;
  underWay: SharesUnderWay;
  /** Where the user keeps films. */
  folder: () => string;
  revealFile: (path: string) => Promise<void>;
};

/** What lies in the library is encrypted. This gives the user a film that every program plays, and shows where it is. */
export function createPlainFiles({ settings, libraryContext, recordings, underWay, folder, revealFile }: Outside) {
  async function saveFile(recordingId: string, signal: AbortSignal): Promise<string> {
    const began = libraryContext();
    const place = { ...settings() };
    const row = await recordings.rowToShare(recordingId);
    return withPlainCopy(place, row, signal, async ({ path, size, extension }) => {
      requireBound(libraryContext, began);
      const named = join(folder(), baseNameFor(row));
      let saved = named + extension;
      // Something else of that name stays; the same film is not there twice.
      const isTaken = () => (statOf(saved)?.size ?? size) !== size;
      for (let extra = 2; isTaken(); extra += 1) saved = `${named}-${extra}${extension}`;
      ensureLocal(saved);
      const isNew = !statOf(saved);
      await moveOver(path, saved);
      // To another disk that takes a while, and the user can have changed their mind.
      if (signal.aborted && isNew) await rm(saved);
      signal.throwIfAborted();
      // Some desktops have nothing that shows files.
      await revealFile(saved).catch((error) => console.warn('tavlo: the saved film', error));
      return basename(saved);
    });
  }

  return {
    saveFile: (id) => underWay.run((signal) => saveFile(id, signal)),
  } satisfies Partial<RequestHandlers<typeof sharingOperations>>;
}
