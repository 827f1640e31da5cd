import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  CHUNK_SIZE,
  createDecryptStream,
  createEncryptStream,
  createHeader,
  createPlaintextReadStream,
  encryptedSize,
  encryptSmall,
  FLAG_CHUNKED,
  plaintextSize,
  readPlaintextBuffer,
} from './encrypted-container';
import { findEncryptedOwnerId, peekOwnerId } from './encrypted-owner';

const dek = Buffer.from(Array.from({ length: 32 }, (_, index) => index));
let folder: string;
let long: Buffer;
let longFile: string;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-container-'));
  long = randomBytes(2 * CHUNK_SIZE + 2_097_153);
  longFile = saved('long', await through(createEncryptStream(dek, 'ann'), long));
});
afterAll(() => rmSync(folder, { recursive: true }));

function saved(name: string, content: Uint8Array): string {
  const path = join(folder, name);
  writeFileSync(path, content);
  return path;
}

async function collected(stream: AsyncIterable<Buffer>) {
  const pieces = [];
  for await (const piece of stream) pieces.push(piece);
  return Buffer.concat(pieces);
}

/** Sends the bytes through a stream, in pieces that align with neither chunks nor headers. */
function through(stream: ReturnType<typeof createDecryptStream>, bytes: Buffer) {
  const pieces = Array.from({ length: Math.ceil(bytes.length / 99_991) }, (_, index) =>
    bytes.subarray(index * 99_991, (index + 1) * 99_991),
  );
  Readable.from(pieces).pipe(stream);
  return collected(stream);
}

const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

// Another program has encrypted these, following the description of the format.
const foreignHeader = (flags: string) =>
  `54564546 0001 ${flags} 6465666768696a6b6c6d6e6f 616e6e${'00'.repeat(61)} 0000018bcfe56800 ${'00'.repeat(36)}`;

test.each([
  [
    'in one piece',
    `${foreignHeader('0000')} 0674aa030ac9b41ead423b2b730fa95d62b4735a003d675ee3bd34cdd1740db27fe6f8`,
    'Notes – déjà vu',
  ],
  [
    'in chunks of any length',
    `${foreignHeader('0001')} 0000000601010101010101010101010111aa97461ca57e03a0a3f136ec4cc605a71bdab8d31200000000020202020202020202020202456c6b041e7c184ee027589641a2ad96000000060303030303030303030303039d2e5fb965f627a71c53203a7419c9bd97c8503f9c82`,
    'first second',
  ],
])('opens a file that another program has encrypted %s', async (name, hex, text) => {
  const path = saved(name, Buffer.from(hex.replaceAll(' ', ''), 'hex'));
  expect(peekOwnerId(path)).toBe('ann');
  expect(readPlaintextBuffer(path, dek).toString()).toBe(text);
  expect((await through(createDecryptStream(dek), readFileSync(path))).toString()).toBe(text);
  expect(await collected(createPlaintextReadStream(path, dek, 4, 8))).toEqual(Buffer.from(text).subarray(4, 9));
  expect(plaintextSize(path)).toBe(Buffer.byteLength(text));
});

test('encrypts a long file in full chunks and decrypts all of it', async () => {
  const file = readFileSync(longFile);
  expect(file.length).toBe(10_485_985);
  expect(encryptedSize(long.length, true)).toBe(10_485_985);
  expect(plaintextSize(longFile)).toBe(10_485_761);
  expect(digest(await through(createDecryptStream(dek), file))).toBe(digest(long));
  expect(digest(await collected(createPlaintextReadStream(longFile, dek)))).toBe(digest(long));
});

test.each([
  ['across two chunks', 4_194_300, 4_194_310],
  ['of the first byte', 0, 0],
  ['of a whole chunk', CHUNK_SIZE, 2 * CHUNK_SIZE - 1],
  ['from the middle to the end', 9_000_000, undefined],
  ['that ends far beyond the end of the file', 10_485_700, 99_999_999],
  ['that starts beyond the end of the file', 10_485_761, undefined],
  ['that starts before the beginning of the file', -5, 3],
])('decrypts the range %s', async (_name, start, end) => {
  const wanted = long.subarray(Math.max(0, start), (end ?? long.length) + 1);
  expect(readPlaintextBuffer(longFile, dek, start, end).equals(wanted)).toBe(true);
  expect((await collected(createPlaintextReadStream(longFile, dek, start, end))).equals(wanted)).toBe(true);
});

test('fails only if the damaged part of a file is read', async () => {
  const bytes = readFileSync(longFile);
  bytes[bytes.length - 100] = (bytes.at(-100) ?? 0) ^ 1;
  const changed = saved('changed', bytes);
  const cut = saved('cut', bytes.subarray(0, -100));
  for (const damaged of [changed, cut]) {
    expect(readPlaintextBuffer(damaged, dek, 0, 2 * CHUNK_SIZE - 1).length).toBe(2 * CHUNK_SIZE);
    // A player that requests the whole file and then disconnects must not make us decrypt all of it.
    for await (const piece of createPlaintextReadStream(damaged, dek)) {
      expect(piece.equals(long.subarray(0, piece.length))).toBe(true);
      break;
    }
    await expect(collected(createPlaintextReadStream(damaged, dek))).rejects.toThrow();
    await expect(through(createDecryptStream(dek), readFileSync(damaged))).rejects.toThrow();
  }
  const onDamage = vi.fn();
  const rest = await through(createDecryptStream(dek, onDamage), bytes);
  expect([rest.length, rest.equals(long), onDamage.mock.calls.length]).toEqual([long.length, false, 1]);
  expect(rest.subarray(0, 2 * CHUNK_SIZE).equals(long.subarray(0, 2 * CHUNK_SIZE))).toBe(true);
  await expect(through(createDecryptStream(randomBytes(32), onDamage), bytes)).rejects.toThrow();
  // With `onDamage`, a damaged chunk comes as zeros, which a player skips. If the stream failed, it would request the
  // chunk forever.
  const last = await collected(createPlaintextReadStream(changed, dek, 2 * CHUNK_SIZE, undefined, onDamage));
  expect(last.equals(Buffer.alloc(long.length - 2 * CHUNK_SIZE))).toBe(true);
  expect(() => plaintextSize(cut)).toThrow(expect.objectContaining({ code: 'CORRUPT_STREAM' }));
});

test.each([
  ['nothing', Buffer.alloc(0), 'INVALID_FILE'],
  ['127 bytes', createHeader('ann').header.subarray(0, 127), 'INVALID_FILE'],
  ['another format', Buffer.alloc(200, 'webm'), 'NOT_ENCRYPTED'],
  ['version 2', createHeader('ann', 2).header, 'UNSUPPORTED_VERSION'],
  ['no tag', Buffer.concat([createHeader('ann').header, Buffer.alloc(15)]), 'CORRUPT_STREAM'],
  [
    'a chunk longer than ours',
    Buffer.concat([
      createHeader('ann', 1, FLAG_CHUNKED).header,
      Buffer.from([0, 0x40, 0, 1]),
      Buffer.alloc(CHUNK_SIZE + 29),
    ]),
    'CORRUPT_STREAM',
  ],
])('refuses a file with %s', async (name, bytes, code) => {
  const path = saved(`bad-${name}`, bytes);
  const refused = expect.objectContaining({ name: 'EncryptionError', code });
  expect(() => readPlaintextBuffer(path, dek)).toThrow(refused);
  await expect(collected(createPlaintextReadStream(path, dek))).rejects.toEqual(refused);
  await expect(through(createDecryptStream(dek), bytes)).rejects.toEqual(refused);
});

test('encrypts and decrypts empty content', async () => {
  const small = saved('empty-small', encryptSmall('', dek, 'ann'));
  const chunked = saved('empty-chunked', await through(createEncryptStream(dek, 'ann'), Buffer.alloc(0)));
  expect([small, chunked].map((path) => [readFileSync(path).length, plaintextSize(path)])).toEqual([
    [144, 0],
    [128, 0],
  ]);
  expect(await collected(createPlaintextReadStream(chunked, dek))).toHaveLength(0);
  expect(createHeader('ann', 1, FLAG_CHUNKED).header.readUInt16BE(6)).toBe(1);
});

test('finds the owner of a library, ignoring other accounts, hidden files and deep folders', () => {
  const library = join(folder, 'library');
  const put = (path: string, owner: string) => {
    mkdirSync(join(library, path, '..'), { recursive: true });
    writeFileSync(join(library, path), owner ? encryptSmall('text', dek, owner) : 'plain');
  };
  put('accounts/bob/notes.md', 'bob');
  put('.trash/notes.md', 'bob');
  put('a/b/c/d/e/notes.md', 'bob');
  put('plain.txt', '');
  expect(findEncryptedOwnerId(library)).toBe('');
  put('a/b/c/d/notes.md', 'ann');
  expect(findEncryptedOwnerId(library)).toBe('ann');
  expect(findEncryptedOwnerId(library, { maxFiles: 1 })).toBe('');
  expect(findEncryptedOwnerId(join(folder, 'nowhere'))).toBe('');
});
