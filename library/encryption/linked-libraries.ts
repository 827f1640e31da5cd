import { rmSync } from 'node:fs';
import { readJsonRecord, writeStateFile } from '../../core/state-file';

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Remembers which libraries have all their keys in place, and which master keys they were checked with. A check opens
 * every file, which takes minutes on a hard disk. So it is repeated only if something has changed, and once a week in
 * case copies were damaged.
 */
export function createLinkedLibraries(file: string, now = Date.now) {
  return {
    /** `copies` is the number of keys in the library. If there are fewer than before, some were deleted. */
    isLinked(folder: string, masterKeys: string, copies: number): boolean {
      const noted = (readJsonRecord(file)?.[folder] ?? {}) as Partial<Record<'keys' | 'copies' | 'at', unknown>>;
      const ageMs = now() - Number(noted.at);
      return noted.keys === masterKeys && copies >= Number(noted.copies) && ageMs >= 0 && ageMs < WEEK_MS;
    },
    note: (folder: string, masterKeys: string, copies: number): Promise<void> =>
      writeStateFile(
        file,
        JSON.stringify({ ...readJsonRecord(file), [folder]: { keys: masterKeys, copies, at: now() } }),
      ).catch((error) => console.warn('tavlo: a library whose keys are in place could not be noted', error)),
    forgetAll: () => rmSync(file, { force: true }),
  };
}
