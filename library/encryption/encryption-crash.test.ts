import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { childModule } from '../../tests/child-module';
import { standInStorage } from '../../tests/secure-storage';
import { createEncryptedFiles } from './encrypted-files';

let child: Awaited<ReturnType<typeof childModule>>;
beforeAll(async () => {
  child = await childModule(join(__dirname, '..', '..', 'tests', 'encrypt-until-killed.ts'));
});
afterAll(() => child.remove());

/**
 * Kills a process that writes files, and checks them, several times. Each round continues with what the last one left.
 */
async function killAndLook(rounds: number) {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tavlo-killed-'));
  const library = join(userDataFolder, 'library');
  const reported = new Map<string, number>();
  let looked = 0;
  for (let round = 0; round < rounds; round += 1) {
    const writer = child.start(userDataFolder, library);
    let output = '';
    writer.stdout?.on('data', (text) => {
      output += text;
    });
    await once(writer.stdout ?? writer, 'data');
    await wait(Math.random() * 150);
    writer.kill('SIGKILL');
    await once(writer, 'close');
    for (const [, name = '', number] of output.matchAll(/(\S+) (\d+)\n/g)) reported.set(name, Number(number));

    const places = { secureStorage: standInStorage('login'), userDataFolder, libraryFolder: () => library };
    const storage = createEncryptedFiles(places);
    storage.init();
    for (const [name, number] of reported) {
      const path = join(library, name);
      const text = storage.isEncrypted(path)
        ? storage.readPlainBytes(path, 'ann').toString()
        : readFileSync(path, 'utf8');
      const [, found] = text.match(/^(\S+ \d+) \.*!$/) ?? [];
      expect(found?.split(' ')[0]).toBe(name);
      expect(Number(found?.split(' ')[1])).toBeGreaterThanOrEqual(number);
      looked += 1;
    }
  }
  rmSync(userDataFolder, { recursive: true });
  return looked;
}

test('a file opens with its last content, no matter when the program was killed', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const looked = await Promise.all([1, 2, 3, 4].map(() => killAndLook(10)));
  expect(Math.min(...looked)).toBeGreaterThan(10);
});
