import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';

export type ImportedIds = ReturnType<typeof createImportedIds>;

/**
 * Remembers what has come from the phones of the account in use. If it was deleted here, it must not come back from the
 * account. The library has a list of its own, so that this also holds after it was moved to another computer.
 */
export function createImportedIds(accountHome: () => string, library: () => string) {
  const files = () =>
    [accountHome(), library()].filter(existsSync).map((folder) => join(folder, 'phone-imported.json'));
  const idsIn = (file: string): unknown[] => {
    const ids = readJsonRecord(file)?.ids;
    return Array.isArray(ids) ? ids : [];
  };
  const read = () => new Set(files().flatMap(idsIn));
  return {
    read,
    add(id: string) {
      const ids = [...read().add(id)];
      for (const file of files()) {
        if (!idsIn(file).includes(id)) writeStateFileSync(file, JSON.stringify({ ids }));
      }
    },
  };
}
