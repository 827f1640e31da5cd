/*
 * Turns messages into bytes and back, and logs in to a bus over its socket. A recursive writer and
 * a recursive reader walk a type signature alongside the values, and share the tables of number
 * sizes and alignments. `joinBus` handles the text login first, then cuts the stream into messages
 * by the lengths in their first 16 bytes and passes each to `heard.message`. Callers write encoded
 * messages to the returned socket themselves, and must wait for `greeted` before the first one.
 */
import { createConnection, type Socket } from 'node:net';

/**
 * The binary format of D-Bus: https://dbus.freedesktop.org/doc/dbus-specification.html, without file descriptors.
 * Dictionaries are plain objects, and byte arrays are buffers. A variant is written as a `Variant`, but read as its
 * value.
 */

export type BusMessage = {
  type: number;
  flags: number;
  serial: number;
  path: string;
  interface: string;
  member: string;
  errorName: string;
  replySerial: number;
  destination: string;
  sender: string;
  signature: string;
  body: unknown[];
};

/**
 * Carries the type with the value, since a plain 1 could be a `y`, an `i` or a `u`. The type must
 * be a single complete one, because `write` takes it as such.
 */
export class Variant {
  constructor(
    readonly type: string,
    readonly value: unknown,
  ) {}
}

const LITTLE_ENDIAN = 'l'.charCodeAt(0);
const VERSION = 1;
/** The beginning of a message, up to and including the length of its fields. */
const HEAD_BYTES = 16;
/**
 * Four single bytes come first. Then follow the body length at 4, the serial at 8 and the length
 * of the fields at 12.
 */
const LENGTH_AT = 4;

/**
 * `kind` completes the name of a `DataView` method, such as `getInt16` or `setInt16`. A boolean
 * takes four bytes, like a `u`.
 */
const NUMBERS = {
  y: { bytes: 1, kind: 'Uint8' },
  n: { bytes: 2, kind: 'Int16' },
  q: { bytes: 2, kind: 'Uint16' },
  b: { bytes: 4, kind: 'Uint32' },
  i: { bytes: 4, kind: 'Int32' },
  u: { bytes: 4, kind: 'Uint32' },
  d: { bytes: 8, kind: 'Float64' },
  x: { bytes: 8, kind: 'BigInt64' },
  t: { bytes: 8, kind: 'BigUint64' },
} as const;
type NumberCode = keyof typeof NUMBERS;

/** A value of this type begins at a multiple of this many bytes from the start of the message. */
const alignmentOf = (type: string) =>
  NUMBERS[type[0] as NumberCode]?.bytes ?? { s: 4, o: 4, a: 4, '(': 8, '{': 8 }[type[0] ?? ''] ?? 1;

/**
 * The number and type of each header field. The keys are those of `BusMessage`, so encoding and
 * decoding both go through this table.
 */
const FIELDS = {
  path: [1, 'o'],
  interface: [2, 's'],
  member: [3, 's'],
  errorName: [4, 's'],
  replySerial: [5, 'u'],
  destination: [6, 's'],
  sender: [7, 's'],
  signature: [8, 'g'],
} as const;
type Field = keyof typeof FIELDS;

/** Splits a signature into single types: `sa{sv}u` has `s`, `a{sv}` and `u`. */
export function typesOf(signature: string): string[] {
  const types: string[] = [];
  let depth = 0;
  let type = '';
  for (const code of signature) {
    type += code;
    if (code === '(' || code === '{') depth += 1;
    if (code === ')' || code === '}') depth -= 1;
    // An `a` is only a prefix and stays with the type after it. In `a{sv}u`, the depth is 1 from
    // `{` and returns to 0 at `}`, which completes `a{sv}`.
    if (depth > 0 || code === 'a') continue;
    types.push(type);
    type = '';
  }
  return types;
}
const typesInside = (type: string) => typesOf(type.slice(1, -1));

// --- Writing --------------------------------------------------------------------------------------------------------

function createWriter() {
  let bytes = Buffer.alloc(512);
  let end = 0;

  /** Makes room for this many bytes, and returns where they begin. */
  function room(count: number): number {
    // The new buffer is filled up with zeros, so skipped padding is zero as well. With 510 bytes
    // used, 8 more need 518, and the buffer grows to 1036.
    if (end + count > bytes.length) bytes = Buffer.concat([bytes], 2 * (end + count));
    end += count;
    return end - count;
  }
  // Works because alignments are powers of two. At position 13 with alignment 8, `-13 & 7` is 3,
  // and writing goes on at 16.
  const align = (type: string) => room(-end & (alignmentOf(type) - 1));
  function put(part: Buffer) {
    const at = room(part.length);
    part.copy(bytes, at);
  }

  function writeNumber(code: NumberCode, value: unknown) {
    const { bytes: count, kind } = NUMBERS[code];
    // Must come before the view is made, since `room` may replace the buffer.
    const at = room(count);
    const view = new DataView(bytes.buffer, bytes.byteOffset);
    // The 64-bit setters accept only a `BigInt`. For the others, `Number` also turns true and
    // false into 1 and 0.
    if (kind === 'BigInt64' || kind === 'BigUint64') view[`set${kind}`](at, BigInt(value as number), true);
    else view[`set${kind}`](at, Number(value), true);
  }

  function writeText(text: string, length: NumberCode) {
    // A text ends at its first null character. The bus disconnects programs that send more after that.
    const written = Buffer.from(`${text.replaceAll('\0', '')}\0`);
    // The length counts UTF-8 bytes, not characters, and leaves out the null byte at the end.
    writeNumber(length, written.length - 1);
    put(written);
  }

  function writeArray(type: string, value: unknown) {
    // The length is known only after the items are written, so a 0 holds its place.
    writeNumber('u', 0);
    const lengthAt = end - 4;
    // Padding before the first item is not part of the length, and is needed even for an empty
    // array. An `a(yx)` at position 0 has its length in bytes 0 to 3 and its items from 8.
    align(type);
    const start = end;
    if (Buffer.isBuffer(value)) put(value);
    else if (type[0] === '{') for (const entry of Object.entries(value as object)) write(type, entry);
    else for (const item of value as unknown[]) write(type, item);
    bytes.writeUInt32LE(end - start, lengthAt);
  }

  function write(type: string, value: unknown): void {
    if (value === undefined || value === null) throw new Error(`Nothing to send as "${type}".`);
    align(type);
    if (type === 's' || type === 'o') writeText(value as string, 'u');
    else if (type === 'g') writeText(value as string, 'y');
    else if (type === 'v') {
      const { type: inner, value: held } = value as Variant;
      write('g', inner);
      write(inner, held);
    } else if (type[0] === 'a') writeArray(type.slice(1), value);
    else if (type[0] === '(' || type[0] === '{') writeAll(typesInside(type), value as unknown[]);
    else writeNumber(type as NumberCode, value);
  }

  function writeAll(types: string[], values: unknown[]) {
    if (types.length !== values.length) throw new Error(`${values.length} values do not fit "${types.join('')}".`);
    types.forEach((type, i) => {
      write(type, values[i]);
    });
  }

  return { write, writeAll, align, end: () => end, written: () => bytes.subarray(0, end) };
}

export function encodeMessage(message: Partial<BusMessage>): Buffer {
  const { type = 1, flags = 0, serial = 1, signature = '', body = [] } = message;
  const writer = createWriter();
  // These take 12 bytes; the length of the field array completes the 16 of the head. The 0 is the
  // body length, which is filled in at the end.
  writer.writeAll([...'yyyyuu'], [LITTLE_ENDIAN, type, flags, VERSION, 0, serial]);
  // Fields that are missing, empty or 0 are left out.
  const fields = (Object.keys(FIELDS) as Field[]).filter((name) => message[name]);
  writer.write(
    'a(yv)',
    fields.map((name) => [FIELDS[name][0], new Variant(FIELDS[name][1], message[name])]),
  );
  // The body begins at a multiple of 8, even if it is empty. This padding belongs neither to the
  // fields nor to the body length.
  writer.align('(');
  const start = writer.end();
  writer.writeAll(typesOf(signature), body);
  const written = writer.written();
  written.writeUInt32LE(written.length - start, LENGTH_AT);
  return written;
}

// --- Reading --------------------------------------------------------------------------------------------------------

function createReader(bytes: Buffer, start: number) {
  // The first byte names the sender's byte order, so messages from big-endian programs can be read
  // too.
  const isLittle = bytes[0] === LITTLE_ENDIAN;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  let at = start;

  const align = (type: string) => {
    at += -at & (alignmentOf(type) - 1);
  };
  function skip(count: number): number {
    at += count;
    return at - count;
  }
  function readNumber(code: NumberCode): number {
    const { bytes: count, kind } = NUMBERS[code];
    // 64-bit values become plain numbers, which are exact up to 2 ** 53.
    return Number(view[`get${kind}`](skip(count), isLittle));
  }
  function readText(length: number): string {
    const begin = skip(length + 1);
    return bytes.toString('utf8', begin, begin + length);
  }

  function readArray(type: string): unknown {
    const length = readNumber('u');
    align(type);
    const end = at + length;
    // Shares memory with the message instead of copying it.
    if (type === 'y') return bytes.subarray(skip(length), end);
    const items: unknown[] = [];
    while (at < end) items.push(read(type));
    return type[0] === '{' ? Object.fromEntries(items as [string, unknown][]) : items;
  }

  function read(type: string): unknown {
    align(type);
    if (type === 's' || type === 'o') return readText(readNumber('u'));
    if (type === 'g') return readText(readNumber('y'));
    // The signature comes first and says how to read the value. It is then dropped, so the result
    // does not show its type.
    if (type === 'v') return read(read('g') as string);
    if (type === 'b') return readNumber('b') !== 0;
    if (type[0] === 'a') return readArray(type.slice(1));
    if (type[0] === '(' || type[0] === '{') return typesInside(type).map(read);
    return readNumber(type as NumberCode);
  }
  return { read, align };
}

function decodeMessage(bytes: Buffer): BusMessage {
  // Starts at 12, so that the array reads its own length. Positions still count from the start of
  // the message, which alignment depends on.
  const reader = createReader(bytes, HEAD_BYTES - 4);
  const given = new Map(reader.read('a(yv)') as [number, unknown][]);
  const fields = Object.entries(FIELDS).map(([name, [code]]) => [name, given.get(code) ?? '']);
  const message = { ...Object.fromEntries(fields), type: bytes[1], flags: bytes[2] };
  const serial = createReader(bytes, 8).read('u');
  reader.align('(');
  // The types must be read in order, since all reads move the same position.
  return { ...message, serial, body: typesOf(message.signature).map(reader.read) };
}

// --- The connection -------------------------------------------------------------------------------------------------

type Heard = { greeted: () => void; message: (message: BusMessage) => void };

/** Connects to the bus as the user who runs this program. The caller must handle errors and the end of the socket. */
export function joinBus(path: string, heard: Heard): Socket {
  const socket = createConnection(path);
  // Text during the login, and null after it. This decides how incoming data is read.
  let greeting: string | null = '';
  let head: Buffer | null = null;

  function readGreeting() {
    greeting += socket.read() ?? '';
    if (!greeting?.includes('\n')) return;
    if (!greeting.startsWith('OK')) return void socket.destroy();
    greeting = null;
    // Must go out before `greeted` runs, because the other side expects binary messages only after
    // this line.
    socket.write('BEGIN\r\n');
    heard.greeted();
  }

  function readMessage(): boolean {
    // `read` returns null until that many bytes are there. A head whose rest is still on its way
    // is kept here for the next `readable` event.
    head ??= socket.read(HEAD_BYTES);
    if (!head) return false;
    const header = createReader(head, LENGTH_AT);
    const [bodyBytes, , fieldBytes] = ['u', 'u', 'u'].map(header.read) as [number, number, number];
    // The fields are padded to a multiple of 8, which their length does not include: 109 bytes
    // take up 112.
    const rest: Buffer | null = socket.read(fieldBytes + (-fieldBytes & 7) + bodyBytes);
    if (!rest) return false;
    const message = decodeMessage(Buffer.concat([head, rest]));
    head = null;
    heard.message(message);
    return true;
  }

  socket.on('connect', () => {
    // The login starts with a null byte. The user ID is sent as the hex form of its decimal
    // digits, so 1000 becomes `31303030`.
    socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`);
  });
  socket.on('readable', () => {
    if (greeting !== null) return readGreeting();
    // One event can bring several messages, so this reads until one is incomplete.
    while (readMessage());
  });
  return socket;
}
