import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createPictures } from '../../platform/linux/desktop/pictures';
import { standInStorage } from '../../tests/secure-storage';
import { createEncryptedFiles } from '../encryption/encrypted-files';
import { buildRangeSpec } from './byte-range';
import { previewMaxWidth } from './media-preview';
import { mediaPathOf, mediaSource, mediaUrl, peaksSource } from './media-url';
import { createMediaServer } from './serve-media';

let folder: string;
let userId = 'anna';
const inFolder = (path: string) => join(folder, path);
const askUserId = vi.fn(async () => userId);

/** Nine megabytes that are different at every position. */
const video = Buffer.from(Uint32Array.from({ length: 2_400_000 }, (_, index) => index).buffer);

let server: ReturnType<typeof createMediaServer>;
let keyring: string | null = 'keyring';

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-media-'));
  for (const name of ['user-data/library', 'root/account', 'rootless']) mkdirSync(inFolder(name), { recursive: true });
  for (const name of ['plain.mp4', 'small.mp4', 'encrypted.mp4', 'a b+ü.mp4']) {
    writeFileSync(inFolder(`root/account/${name}`), name === 'small.mp4' ? 'x'.repeat(100) : video);
  }
  for (const name of ['user-data/settings.json', 'user-data/library/notes.md', 'rootless/a.mp4', 'root/empty.mp4']) {
    writeFileSync(inFolder(name), name.includes('empty') ? '' : 'secret');
  }
  writeFileSync(inFolder('rootless/letter'), 'secret');
  for (const [name, target] of [
    ['film.mp4', 'rootless/a.mp4'],
    ['settings.mp4', 'user-data/settings.json'],
    ['letter.mp4', 'rootless/letter'],
  ]) {
    symlinkSync(inFolder(target as string), inFolder(`root/link-to-${name}`));
  }
  await sharp({ create: { width: 300, height: 150, channels: 4, background: '#ff000080' } }).toFile(
    inFolder('root/a.png'),
  );

  const encryption = createEncryptedFiles({
    secureStorage: standInStorage('keyring'),
    userDataFolder: inFolder('user-data'),
    libraryFolder: () => inFolder('root/account'),
  });
  encryption.init();
  await encryption.encryptFile(inFolder('root/account/encrypted.mp4'), 'anna');
  server = createMediaServer({
    folders: () => ({
      library: inFolder('root/account'),
      libraryRoot: inFolder('root'),
      videos: '',
      userData: inFolder('user-data'),
    }),
    encryption: { ...encryption, isEnabled: () => keyring === 'keyring', keyringIsOpen: () => keyring !== null },
    signedInUserId: () => userId,
    askUserId,
    pictures: createPictures(),
    log: () => {},
  });
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

async function get(path: string, range?: string, maxWidth?: number) {
  const url = new URL(mediaSource(mediaUrl(path, maxWidth)), 'http://tavlo.localhost');
  const { status, headers = {}, body = '' } = await server.serveMediaRequest({ url, headers: { range } });
  const pieces: Uint8Array[] = [];
  if (typeof body === 'string' || body instanceof Uint8Array) pieces.push(Buffer.from(body));
  else for await (const piece of body) pieces.push(piece);
  return { status, headers, body: Buffer.concat(pieces) };
}

const unsatisfiable = ['bytes=-0', 'bytes=100-', 'bytes=5-2', 'bytes=0-1,4-5', 'bytes=-', 'lines=1-2'];

test.each<[range: string | undefined, status: number, start: number, end: number, shown: string | undefined]>([
  [undefined, 200, 0, 99, undefined],
  ['bytes=0-', 206, 0, 99, 'bytes 0-99/100'],
  ['Bytes=10-19 ', 206, 10, 19, 'bytes 10-19/100'],
  ['bytes=-500', 206, 0, 99, 'bytes 0-99/100'],
  ['bytes=0-999999', 206, 0, 99, 'bytes 0-99/100'],
  ...unsatisfiable.map((range): [string, number, number, number, string] => [range, 416, 0, -1, 'bytes */100']),
])('answers the range "%s" of 100 bytes', (range, status, start, end, shown) => {
  const spec = buildRangeSpec({ headers: { Range: range } }, 100, 'video/mp4');
  expect(spec).toMatchObject({ status, start, end });
  expect(spec.headers['Content-Range']).toBe(shown);
  expect(spec.headers['Content-Length']).toBe(String(end - start + 1));
});

test('sends nothing of an empty file, whatever the request', async () => {
  expect(await get(inFolder('root/empty.mp4'))).toMatchObject({ status: 200, headers: { 'Content-Length': '0' } });
  const ranged = await get(inFolder('root/empty.mp4'), 'bytes=0-');
  expect(ranged).toMatchObject({ status: 416, headers: { 'Content-Range': 'bytes */0' } });
});

test.each(['plain.mp4', 'encrypted.mp4', 'a b+ü.mp4'])('a page can seek in %s', async (name) => {
  const path = inFolder(`root/account/${name}`);
  const part = await get(path, 'bytes=4190000-4200000');
  expect(part).toMatchObject({ status: 206, headers: { 'Content-Type': 'video/mp4' } });
  expect(part.body.equals(video.subarray(4_190_000, 4_200_001))).toBe(true);
  expect((await get(path)).body.equals(video)).toBe(true);
});

test("closes the file when a player disconnects, and doesn't open it before the body is read", async () => {
  for (const name of ['plain.mp4', 'encrypted.mp4']) {
    const path = inFolder(`root/account/${name}`);
    const isOpen = () =>
      readdirSync('/proc/self/fd').some((file) => {
        try {
          return readlinkSync(`/proc/self/fd/${file}`) === path;
        } catch {
          return false;
        }
      });
    const { body } = await server.serveMediaRequest({ url: mediaUrl(path) });
    expect(isOpen()).toBe(false);
    for await (const _piece of body as AsyncIterable<Uint8Array>) break;
    await vi.waitFor(() => expect(isOpen()).toBe(false));
  }
});

test('serves an encrypted file only to its owner, without asking the account service', async () => {
  const path = inFolder('root/account/encrypted.mp4');
  await get(path, 'bytes=0-1');
  expect(askUserId).not.toHaveBeenCalled();
  userId = 'ben';
  expect(await get(path)).toMatchObject({ status: 403, body: Buffer.from('Forbidden') });
  const peaks = new URL(peaksSource(mediaUrl(path), 3), 'http://tavlo.localhost');
  expect(await server.serveMediaRequest({ url: peaks })).toMatchObject({ status: 403 });
  userId = '';
  expect(await get(path)).toMatchObject({ status: 401, body: Buffer.from('Unauthorized') });
  userId = 'anna';
  // Without the keyring, its bytes would look like a damaged film.
  keyring = null;
  expect(await get(path)).toMatchObject({ status: 423, body: Buffer.from('Locked') });
  // It must not be reported as missing, or the user would delete it.
  keyring = 'of another computer';
  expect(await get(path)).toMatchObject({ status: 424 });
  keyring = 'keyring';
  renameSync(inFolder('user-data/deks'), inFolder('user-data/aside'));
  renameSync(inFolder('root/account/keys'), inFolder('root/aside'));
  expect(await get(path)).toMatchObject({ status: 424 });
  renameSync(inFolder('user-data/aside'), inFolder('user-data/deks'));
  renameSync(inFolder('root/aside'), inFolder('root/account/keys'));
});

test.each([
  ['root/account/small.mp4', 200],
  ['root/../root/account/small.mp4', 200],
  ['user-data/library/../settings.json', 403],
  ['user-data/library/notes.md', 403],
  ['rootless/a.mp4', 403],
  ['root/gone.mp4', 403],
  ['root/account', 403],
  ['root/account/small.mp4\0.png', 403],
  ['root/account/small.mp4/below', 403],
  [`root/${'long'.repeat(100)}`, 403],
  ['root/link-to-film.mp4', 200],
  ['root/link-to-settings.mp4', 403],
  ['root/link-to-letter.mp4', 403],
])('%s is answered with %i', async (path, status) => {
  expect((await get(`${folder}/${path}`)).status).toBe(status);
});

test('a preview is narrower than the picture, never wider', async () => {
  const widthOf = async (maxWidth: number) => {
    const { headers, body } = await get(inFolder('root/a.png'), undefined, maxWidth);
    return [headers['Content-Type'], (await sharp(body).metadata()).width];
  };
  expect(await widthOf(100)).toEqual(['image/jpeg', 100]);
  expect(await widthOf(360)).toEqual(['image/jpeg', 300]);
  expect(await widthOf(0.4)).toEqual(['image/png', 300]);
  const asked = ['0', '-5', 'wide', '0.4', '5000', '359.5'];
  expect(asked.map((max) => previewMaxWidth(`murri://media/?max=${max}`))).toEqual([0, 0, 0, 0, 2048, 360]);
});

test('converts only local media addresses for a page, and finds the file from both forms', () => {
  const url = mediaUrl('/a b/ü+1.mp4', 360);
  const address = new URL(mediaSource(url), 'http://tavlo.localhost').href;
  expect([url, address].map((form) => mediaPathOf(form, 'http://tavlo.localhost'))).toEqual(
    Array(2).fill('/a b/ü+1.mp4'),
  );
  expect(mediaPathOf(address, 'https://elsewhere')).toBe('');
  expect(mediaSource('https://example.org/a.png')).toBe('https://example.org/a.png');
});
