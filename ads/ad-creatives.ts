/** Loads the pictures of ads. They only come from the ad service, are checked, and reach the windows as data. */

const CREATIVE_MAX_BYTES = 1024 * 1024;
const CREATIVE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const CREATIVES_PATH = '/v1/creatives/';

type Size = { width: number; height: number };

/** Returns the address if it belongs to the service and has this path, or else an empty text. */
export function sameOriginPath(base: string, address: string, path: string, isPrefix = false): string {
  if (!URL.canParse(base) || !URL.canParse(address)) return '';
  const wanted = new URL(address);
  const isThere = isPrefix ? wanted.pathname.startsWith(path) : wanted.pathname === path;
  const isWeb = ['http:', 'https:'].includes(wanted.protocol);
  return isWeb && isThere && wanted.origin === new URL(base).origin ? wanted.href : '';
}

/** Reads the size from the first bytes of a file; null when they don't tell. */
export function imagePixelSize(file: Buffer): Size | null {
  if (file.length < 24) return null;
  if (file.readUInt32BE(0) === 0x89504e47) return { width: file.readUInt32BE(16), height: file.readUInt32BE(20) };
  if (file.toString('latin1', 0, 3) === 'GIF') return { width: file.readUInt16LE(6), height: file.readUInt16LE(8) };
  if (file.readUInt16BE(0) === 0xffd8) return jpegSize(file);
  const isExtendedWebp = ['RIFF', 'WEBP', 'VP8X'].every((mark, i) => {
    const at = [0, 8, 12][i] as number;
    return file.toString('latin1', at, at + 4) === mark;
  });
  if (!isExtendedWebp || file.length < 30) return null;
  return { width: 1 + file.readUIntLE(24, 3), height: 1 + file.readUIntLE(27, 3) };
}

/** These markers are in the range of those that begin a frame, but mean something else. */
const NO_FRAME = [0xc4, 0xc8, 0xcc];

function jpegSize(file: Buffer): Size | null {
  for (let at = 2; at + 8 < file.length && file[at] === 0xff; ) {
    const marker = file.readUInt8(at + 1);
    if (marker >= 0xc0 && marker <= 0xcf && !NO_FRAME.includes(marker)) {
      return { width: file.readUInt16BE(at + 7), height: file.readUInt16BE(at + 5) };
    }
    const length = file.readUInt16BE(at + 2);
    if (length < 2) return null;
    at += 2 + length;
  }
  return null;
}

/** Reads a picture. Null if it is empty or too large, in which case the rest isn't read. */
async function readPicture(answer: Response): Promise<Buffer | null> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of answer.body ?? []) {
    size += piece.length;
    if (size > CREATIVE_MAX_BYTES) return null;
    pieces.push(piece);
  }
  return size ? Buffer.concat(pieces) : null;
}

type Outside = { base: string; request: typeof fetch; signal: AbortSignal };

/** Returns the picture as a data address; empty if it isn't from the service or doesn't have the right size. */
export async function loadCreativeDataUrl(address: string, needed: Size, { base, request, signal }: Outside) {
  const url = sameOriginPath(base, address, CREATIVES_PATH, true);
  if (!url) return '';
  // A redirect could lead to another server.
  const answer = await request(url, { headers: { Accept: 'image/*' }, redirect: 'manual', signal });
  const type = answer.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
  if (!answer.ok || !CREATIVE_TYPES.includes(type)) {
    await answer.body?.cancel();
    return '';
  }
  const picture = await readPicture(answer);
  const size = picture && imagePixelSize(picture);
  if (size?.width !== needed.width || size.height !== needed.height) return '';
  return `data:${type};base64,${picture?.toString('base64')}`;
}
