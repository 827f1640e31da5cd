import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { constants, gunzipSync } from 'node:zlib';

type Colour = readonly [red: number, green: number, blue: number];

/** What would reveal a recording: spoken or typed words in lower case, and colours that were shown. */
export type Traces = { words: readonly string[]; colours: Readonly<Record<string, Colour>> };

/**
 * How files of pictures and videos begin. They may also be inside a cache or a database. In MP4 files, the mark comes
 * after the first four bytes.
 */
const BEGINNINGS = ['ffd8ff', '89504e470d0a1a0a', '47494638', '52494646', '1a45dfa3'];
const MP4 = Buffer.from('ftyp');
const PICTURE_IN_TEXT = /data:(?:image|video)\/[^;,"]+;base64,([A-Za-z0-9+/=]+)/g;
const ZIPPED = Buffer.from('1f8b08', 'hex');

/** Language models contain many words that don't come from recordings. */
const MODELS = /\/models$/;

const WIDTH = 32;
const HEIGHT = 20;
/** Tolerance for colours, which videos store less precisely than brightness. */
const ALIKE = 60;

function* placesOf(mark: Buffer, bytes: Buffer) {
  for (let at = bytes.indexOf(mark); at >= 0; at = bytes.indexOf(mark, at + 1)) yield at;
}

/** Yields the content of a file, and what is compressed inside it. */
function* unpacked(bytes: Buffer) {
  yield bytes;
  for (const at of placesOf(ZIPPED, bytes)) {
    try {
      yield gunzipSync(bytes.subarray(at), { finishFlush: constants.Z_SYNC_FLUSH });
    } catch {
      // These bytes only look like the beginning of compressed data.
    }
  }
}

function* picturesIn(bytes: Buffer) {
  for (const beginning of BEGINNINGS) {
    for (const at of placesOf(Buffer.from(beginning, 'hex'), bytes)) yield bytes.subarray(at);
  }
  for (const at of placesOf(MP4, bytes)) yield bytes.subarray(Math.max(0, at - 4));
  for (const [, packed = ''] of bytes.toString('latin1').matchAll(PICTURE_IN_TEXT)) yield Buffer.from(packed, 'base64');
}

/** Returns a small copy of the picture, or of the first frames of the video. Returns nothing if it is neither. */
async function pixelsOf(picture: Buffer): Promise<Buffer> {
  const small = `scale=${WIDTH}:${HEIGHT}:flags=area,format=rgb24`;
  const values = ['-v', 'quiet', '-i', 'pipe:0', '-vf', small, '-frames:v', '3', '-f', 'rawvideo', 'pipe:1'];
  const decoding = promisify(execFile)('ffmpeg', values, { encoding: 'buffer' });
  decoding.child.stdin?.on('error', () => {}).end(picture);
  return decoding.then(
    ({ stdout }) => stdout,
    () => Buffer.alloc(0),
  );
}

/** Whether a considerable part of the picture has this colour. */
function isFullOf(colour: Colour, pixels: Buffer): boolean {
  let alike = 0;
  for (let at = 0; at < pixels.length; at += 3) {
    if (colour.every((part, index) => Math.abs(part - (pixels[at + index] ?? 0)) < ALIKE)) alike += 1;
  }
  return alike > (WIDTH * HEIGHT) / 10;
}

/**
 * Finds all places below a folder where anybody could read one of the words or see one of the colours. Returns them as
 * `file: word`.
 */
export async function findReadableTraces(folder: string, { words, colours }: Traces): Promise<string[]> {
  const found = new Set<string>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || MODELS.test(entry.parentPath)) continue;
    const path = join(entry.parentPath, entry.name);
    const note = (trace: string) => found.add(`${relative(folder, path)}: ${trace}`);
    for (const bytes of unpacked(readFileSync(path))) {
      const text = bytes.toString('latin1').toLowerCase();
      // The second form is how UTF-16 stores the word.
      words.filter((word) => text.includes(word) || text.includes([...word].join('\0'))).forEach(note);
      for (const picture of picturesIn(bytes)) {
        const pixels = await pixelsOf(picture);
        for (const [name, colour] of Object.entries(colours)) if (isFullOf(colour, pixels)) note(name);
      }
    }
  }
  return [...found];
}
