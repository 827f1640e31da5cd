import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';

export type ImportedIds = ReturnType<typeof createImportedIds>;

/**
 * What has come from the phones of the account in use. Deleted here, it must not come back from the account, also not
 * where the library has gone to another computer: it takes a list of its own along.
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
