import { createDecipheriv, randomBytes } from 'node:crypto';
import { copyFileSync, createReadStream, mkdirSync, mkdtempSync, rmSync, writeSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createEncryptedFiles } from '../../library/encryption/encrypted-files';
import { createPlaintextReadStream } from '../../library/encryption/encrypted-store';
import { mediaUrl } from '../../library/media/media-url';
import { createMediaServer } from '../../library/media/serve-media';
import { createPictures } from '../../platform/linux/desktop/pictures';
import { standInStorage } from '../../tests/secure-storage';
import { type Extent, type Figure, measureAlternately, timed } from './measure';

const MEGABYTE = 1024 * 1024;
const USER = 'ann';

async function consume(stream: AsyncIterable<Uint8Array>) {
  let bytes = 0;
  for await (const piece of stream) bytes += piece.length;
  return bytes;
}

export async function measureEncryption({ brief }: Extent): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-encryption-'));
  const library = join(folder, 'library');
  const userData = join(folder, 'data');
  for (const path of [library, userData]) mkdirSync(path);
  const [plain, encrypted] = [join(library, 'plain.mp4'), join(library, 'encrypted.mp4')];
  const megabytes = brief ? 128 : 1024;
  const rounds = brief ? 3 : 5;
  try {
    const file = await open(plain, 'w');
    const content = randomBytes(MEGABYTE);
    for (let written = 0; written < megabytes; written += 1) writeSync(file.fd, content);
    await file.close();
    copyFileSync(plain, encrypted);

    const storage = createEncryptedFiles({
      secureStorage: standInStorage('keyring'),
      userDataFolder: userData,
      libraryFolder: () => library,
    });
    storage.init();
    await storage.encryptFile(encrypted, USER);
    const key = storage.loadDek(encrypted, USER);

    const reading = await measureAlternately(
      rounds,
      () => timed(() => consume(createPlaintextReadStream(encrypted, key))),
      () =>
        timed(async () => {
          // The data doesn't have to be encrypted: decrypting it takes just as long. Only the final check would fail,
          // and that is left out.
          const cipher = createDecipheriv('aes-256-gcm', key, randomBytes(12));
          for await (const piece of createReadStream(plain, { highWaterMark: MEGABYTE / 4 })) cipher.update(piece);
        }),
    );

    const server = createMediaServer({
      folders: () => ({ library, libraryRoot: library, videos: '', userData, temporary: [] }),
      encryption: storage,
      signedInUserId: () => USER,
      askUserId: async () => USER,
      pictures: createPictures(),
    });
    const start = (megabytes / 2) * MEGABYTE + 12_345;
    const range = `bytes=${start}-${start + MEGABYTE - 1}`;
    const get = (path: string) =>
      timed(async () => {
        const { status, body } = await server.serveMediaRequest({ url: mediaUrl(path), headers: { range } });
        const received = await consume(body as AsyncIterable<Uint8Array>);
        if (status !== 206 || received !== MEGABYTE) throw new Error(`The range was answered with ${status}.`);
      });
    const ranged = await measureAlternately(
      rounds * 10,
      () => get(encrypted),
      () => get(plain),
    );
    return [
      { name: `Read ${megabytes} MB of an encrypted file (bare AES-GCM)`, ...reading, unit: 'ms' },
      { name: 'Read 1 MB from its middle (plain file)', ...ranged, unit: 'ms' },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
