import { rmSync } from 'node:fs';
import { readJsonRecord, writeStateFile } from '../../core/state-file';

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Which libraries have all their keys in place, and with which master keys they were looked through. Each file is opened
 * for that, which on a hard disk takes minutes, so it is done again only when something has changed, and once a week for
 * copies that were damaged meanwhile.
 */
export function createLinkedLibraries(file: string, now = Date.now) {
  return {
    /** `copies` is how many keys lie in the library: with fewer than before, somebody has deleted some. */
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
