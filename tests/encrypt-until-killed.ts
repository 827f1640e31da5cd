/**
 * Rewrites, encrypts and migrates files, and changes the master key, until the process is killed. Every text contains
 * the name of its file and a number, which reveals lost, incomplete or mixed-up files. Completed writes are printed as
 * `<name> <number>`.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeStateFileSync } from '../core/state-file';
import { createEncryptedFiles } from '../library/encryption/encrypted-files';
import { createStorageMigration, STATE_FILE } from '../library/encryption/storage-migration';
import { standInStorage } from './secure-storage';

const [userDataFolder = '', library = ''] = process.argv.slice(2);
const storage = createEncryptedFiles({
  secureStorage: standInStorage('login'),
  userDataFolder,
  libraryFolder: () => library,
});
const paths = ['one.mp4', 'two.png', 'three.txt'].map((name) => join(library, name));
const migration = createStorageMigration({
  storage,
  userDataFolder,
  libraryContext: () => ({ accountId: 'ann', folder: library }),
  listRecordings: async () =>
    paths.map((video_path) => ({ id: video_path, mime_type: 'video/mp4', video_path, thumb_path: '' })),
  onProgress: () => {},
});

async function work() {
  console.warn = () => {};
  mkdirSync(library, { recursive: true });
  storage.init();
  for (let number = Date.now(); ; number += 1) {
    const text = (name: string, length = number % 5_000) => `${name} ${number} ${'.'.repeat(length)}!`;
    const done = (name: string) => process.stdout.write(`${name} ${number}\n`);
    storage.writeEncrypted(join(library, 'notes.md'), text('notes.md'), 'ann');
    done('notes.md');
    writeStateFileSync(join(library, 'long.webm'), text('long.webm', number % 3 === 0 ? 11_000_000 : 100));
    done('long.webm');
    await storage.encryptFile(join(library, 'long.webm'), 'ann');
    for (const path of paths) {
      const name = path.slice(library.length + 1);
      writeStateFileSync(path, text(name));
      done(name);
    }
    rmSync(join(userDataFolder, STATE_FILE), { force: true });
    migration.init();
    await migration.runMigration({ noDelay: true });
    storage.adoptMasterKey(randomBytes(32), 'ann');
    await storage.relinkLibraryKeys([library], 'ann');
  }
}

void work();
