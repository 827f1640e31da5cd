import { readJsonRecord, writeStateFile } from '../../core/state-file';

const WEEK_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Which libraries have all their keys in place, and with which master keys they were looked through. Each file is opened
 * for that, which on a hard disk takes minutes, so it is done again only when something has changed, and once a week for
 * copies that were damaged meanwhile.
 */
export function createLinkedLibraries(file: string, now = Date.now) {
  return {
    isLinked(folder: string, masterKeys: string): boolean {
      const { keys, at } = (readJsonRecord(file)?.[folder] ?? {}) as { keys?: unknown; at?: unknown };
      const ageMs = now() - Number(at);
      return keys === masterKeys && ageMs >= 0 && ageMs < WEEK_MS;
    },
    note: (folder: string, masterKeys: string): Promise<void> =>
      writeStateFile(
        file,
        JSON.stringify({ ...readJsonRecord(file), [folder]: { keys: masterKeys, at: now() } }),
      ).catch((error) => console.warn('tavlo: a library whose keys are in place could not be noted', error)),
  };
}
