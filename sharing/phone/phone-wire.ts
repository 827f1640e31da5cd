import { createCipheriv, createDecipheriv, createHash, randomBytes, randomInt } from 'node:crypto';
import type { Socket } from 'node:net';

/**
 * How a phone and this computer communicate: an unencrypted line describes the file, and the file follows, encrypted
 * with the key that both share.
 */

/** The phone app has the same label. */
const PAIRING_LABEL = 'tavlosync';
const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
/** An encrypted file is longer than its nonce and tag. */
export const SHORTEST_BODY = NONCE_BYTES + TAG_BYTES + 1;

export const randomCode = () => String(randomInt(1_000_000)).padStart(6, '0');

export const derivePairKey = (code: string, desktopId: string): Buffer =>
  createHash('sha256').update(`${PAIRING_LABEL}:${desktopId}:${code}`).digest();

/** What the phone tells about a recording. Only the type of `bytes` has been checked. */
export type PhoneTransferHeader = { bytes: number } & Record<string, unknown>;

/** Returns null unless the line is a JSON object that tells the length of the file. */
export function parseHeader(line: string): PhoneTransferHeader | null {
  try {
    const header: unknown = JSON.parse(line);
    if (typeof header !== 'object' || header === null || Array.isArray(header)) return null;
    const { bytes } = header as { bytes?: unknown };
    return typeof bytes === 'number' && Number.isFinite(bytes) && bytes >= 0 ? (header as PhoneTransferHeader) : null;
  } catch {
    return null;
  }
}

/** A longer header contains a transcript. Parsing it can take seconds, in which nothing else can run. */
const SHORT_HEADER = 64 * 1024;
const FACTS = ['bytes', 'deviceId', 'code', 'id', 'fileName'];

/**
 * Returns what is needed of a header before it is certain who sends it. A long header is only searched for that. It is
 * parsed once the sender has turned out to be a paired phone.
 */
function headerFacts(line: string): PhoneTransferHeader | null {
  if (line.length <= SHORT_HEADER) return parseHeader(line);
  const found = FACTS.flatMap((name) => {
    const value = line.match(new RegExp(`"${name}"\\s*:\\s*("(?:[^"\\\\]|\\\\.){0,300}"|[\\d.]{1,20})`))?.[1];
    return value ? [`"${name}":${value}`] : [];
  });
  return parseHeader(`{${found}}`);
}

const LONGEST_HEADER = 16 * 1024 * 1024;
const LINE_END = 10;

type Framed = {
  header: PhoneTransferHeader;
  line: string;
  /** The part of the file that has arrived. `missing` is the number of bytes that are still to come. */
  body: Buffer;
  missing: number;
};
type FramingError = { error: 'bad header' | 'truncated' };

/** Parses the part of a transfer that has arrived. Returns null as long as the header isn't complete. */
export function parseFramed(received: Buffer): Framed | FramingError | null {
  const end = received.indexOf(LINE_END);
  if (end < 0 && received.length <= LONGEST_HEADER) return null;
  const line = end < 0 || end > LONGEST_HEADER ? '' : received.toString('utf8', 0, end);
  const header = headerFacts(line);
  if (!header) return { error: 'bad header' };
  const body = received.subarray(end + 1, end + 1 + header.bytes);
  return { header, line, body, missing: header.bytes - body.length };
}

/**
 * Reads the header of a transfer. The body is never held in memory as a whole: `take` passes it on piece by piece, and
 * returns false if the connection ends too early.
 */
export async function readFramed(socket: Socket) {
  // The phone closes its side before it has our answer, so the socket has to stay open.
  const pieces: AsyncIterableIterator<Buffer> = socket.iterator({ destroyOnReturn: false });
  // Collect them in one buffer: if they arrive byte by byte, they take a hundred times as much memory as they contain.
  let read = Buffer.alloc(4096);
  let size = 0;
  let framed: ReturnType<typeof parseFramed> = null;
  while (!framed) {
    const { done, value: piece } = await pieces.next();
    if (done) return { error: 'truncated' } as const;
    if (size + piece.length > read.length) {
      read = Buffer.concat([read], Math.max(2 * read.length, size + piece.length));
    }
    size += piece.copy(read, size);
    // A long header is searched only once, when it is complete.
    if (piece.includes(LINE_END) || size > LONGEST_HEADER) framed = parseFramed(read.subarray(0, size));
  }
  if ('error' in framed) return framed;

  const { body, missing } = framed;
  return {
    ...framed,
    async take(use: (piece: Buffer) => Promise<void>): Promise<boolean> {
      if (body.length) await use(body);
      for (let left = missing; left > 0; ) {
        const { done, value: piece } = await pieces.next();
        if (done) return false;
        await use(piece.subarray(0, left));
        left -= piece.length;
      }
      return true;
    },
  };
}

/** Encrypts a file as the phone does. */
export function sealPacked(key: Buffer, content: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce);
  return Buffer.concat([nonce, cipher.update(content), cipher.final(), cipher.getAuthTag()]);
}

/**
 * Decrypts a body of the given length piece by piece. Nothing that it returns may be used before `end`, which throws if
 * the key is wrong or a byte was changed.
 */
export function createUnpacker(key: Buffer, length: number) {
  const held = { nonce: Buffer.alloc(0), tag: Buffer.alloc(0) };
  let decipher: ReturnType<typeof open> | null = null;
  let left = length - NONCE_BYTES - TAG_BYTES;
  const open = (nonce: Buffer) => createDecipheriv(CIPHER, key, nonce);
  return {
    add(piece: Buffer): Buffer {
      let rest = piece;
      if (!decipher) {
        const missing = NONCE_BYTES - held.nonce.length;
        held.nonce = Buffer.concat([held.nonce, rest.subarray(0, missing)]);
        rest = rest.subarray(missing);
        if (held.nonce.length < NONCE_BYTES) return rest;
        decipher = open(held.nonce);
      }
      const content = rest.subarray(0, left);
      held.tag = Buffer.concat([held.tag, rest.subarray(left)]);
      left -= content.length;
      return decipher.update(content);
    },
    end(): Buffer {
      if (!decipher) throw new Error('The transfer was truncated.');
      decipher.setAuthTag(held.tag);
      return decipher.final();
    },
  };
}
