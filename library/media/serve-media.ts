import { createReadStream, realpathSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import type { Readable } from 'node:stream';
import { createPool } from '../../core/job-pool';
import { codeOf } from '../../core/user-error';
import type { OriginAnswer, Pictures } from '../../platform';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { isInside, liesBelow, statOf } from '../folders';
import { isMediaName, leadsAstray } from '../recording-file';
import { buildRangeSpec, type MediaRequest, type RangeSpec } from './byte-range';
import { buildImagePreviewResponse, previewMaxWidth } from './media-preview';
import { createSoundPeaks } from './sound-peaks';

/** Only files in one of these folders are served. Read afresh at every request: accounts and libraries change. */
type MediaFolders = {
  /** The bound account's library folder, and the root that the user chose. */
  library: string;
  libraryRoot: string;
  videos: string;
  userData: string;
};

type Outside = {
  folders: () => MediaFolders;
  encryption: {
    isEnabled: () => boolean;
    keyringIsOpen: () => boolean;
    /** Both fail unless the user owns the file. */
    plaintextSize: (path: string, userId: string) => number;
    readPlaintextRange: (path: string, userId: string, start: number, end: number) => Readable;
  };
  signedInUserId: () => string | null | undefined;
  /** Can wait for the account service, so it is asked only when the session does not say who is signed in. */
  askUserId: () => Promise<string | null | undefined>;
  pictures: Pick<Pictures, 'fromFile'>;
  whenNoCapture?: () => Promise<void>;
  log?: (text: string, error: unknown) => void;
};

const READ_BYTES = 256 * 1024;
const PREVIEWS_AT_ONCE = 2;
const MOST_PEAKS = 1_000;

const PLAIN_TYPES: Record<string, string> = {
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.m4a': 'audio/mp4',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
};
const DECRYPTED_TYPES: Record<string, string> = {
  ...PLAIN_TYPES,
  '.mp3': 'audio/mpeg',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.json': 'application/json',
};

/** How a file fails for which this computer has no key. */
const WITHOUT_KEY = ['OWNER_DEK_NOT_FOUND', 'OWNER_DEK_LOAD_FAILED', 'DEK_UNWRAP_FAILED', 'NOT_INITIALIZED'];

const typeIn = (types: Record<string, string>, path: string) =>
  types[extname(path).toLowerCase()] ?? 'application/octet-stream';
const contentTypeFor = (path: string) => typeIn(PLAIN_TYPES, path);
const contentTypeForPath = (path: string) => typeIn(DECRYPTED_TYPES, path);

const refuse = (status: number, body: string): OriginAnswer => ({
  status,
  headers: { 'Content-Type': 'text/plain' },
  body,
});

/** Answers the requests for local media, which is how windows play and show library files. */
export function createMediaServer({ folders, encryption, signedInUserId, askUserId, pictures, ...given }: Outside) {
  const { log = console.error, whenNoCapture = async () => {} } = given;
  // A window asks for many at a time, and each can take much memory.
  const previews = createPool(PREVIEWS_AT_ONCE);
  const soundPeaks = createSoundPeaks(whenNoCapture);

  const roots = () => Object.values(folders());

  const mediaAllowed = (path: string): boolean =>
    path !== '' && roots().some((root) => isInside(root, path)) && statOf(path) !== undefined;

  /** The user-data folder also holds settings, keys and the catalogues of all accounts. A library can lie in it. */
  function isPrivate(path: string): boolean {
    const { library, libraryRoot, userData } = folders();
    const inLibrary = [library, libraryRoot].some((root) => liesBelow(userData, root) && isInside(root, path));
    return isInside(userData, path) && !inLibrary && !isMediaName(path);
  }

  /** The file is there, and opens with the keyring or else once its key has been recovered. */
  const refuseWithoutKey = () =>
    encryption.keyringIsOpen() ? refuse(424, 'Key is on another computer') : refuse(423, 'Locked');

  async function serveDecrypted(request: MediaRequest, path: string): Promise<OriginAnswer> {
    try {
      const userId = signedInUserId() || (await askUserId());
      if (!userId) return refuse(401, 'Unauthorized');
      const spec = buildRangeSpec(request, encryption.plaintextSize(path, userId), contentTypeForPath(path));
      return answerWith(spec, () => encryption.readPlaintextRange(path, userId, spec.start, spec.end));
    } catch (error) {
      const code = codeOf(error) ?? '';
      if (WITHOUT_KEY.includes(code)) return refuseWithoutKey();
      if (code !== 'ACCOUNT_MISMATCH') log('Decryption error:', error);
      const isRefusal = code === 'ACCOUNT_MISMATCH' || code === 'NOT_AUTHENTICATED';
      return isRefusal ? refuse(403, 'Forbidden') : refuse(500, 'Internal error');
    }
  }

  async function servePeaks(path: string, count: number, signal?: AbortSignal): Promise<OriginAnswer> {
    const peaks = await soundPeaks(path, Math.min(Math.ceil(count), MOST_PEAKS), signal).catch(() => null);
    if (!peaks) return refuse(404, 'No sound');
    return { status: 200, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(peaks) };
  }

  async function serveMediaRequest(request: MediaRequest): Promise<OriginAnswer> {
    const { searchParams } = new URL(request.url);
    const path = searchParams.get('path') ?? '';
    const isOurs = !path.includes('\0') && mediaAllowed(path) && !isPrivate(path);
    const isServed = isOurs && !isPrivate(realpathSync.native(path)) && !leadsAstray(path, roots());
    if (!isServed || !statOf(path)?.isFile()) return refuse(403, 'Forbidden');

    const width = previewMaxWidth(request.url);
    const preview = width && (await previews.enqueue(() => buildImagePreviewResponse(path, width, pictures)));
    if (preview) return preview;
    const answer = await serveFile(request, path);
    const peaks = Number(searchParams.get('peaks'));
    // Only who may hear the sound may know how loud it gets.
    return peaks > 0 && answer.status === 200 ? servePeaks(path, peaks, request.signal) : answer;
  }

  async function serveFile(request: MediaRequest, path: string): Promise<OriginAnswer> {
    // Without a keyring nobody can open it, and its bytes would only look like a damaged film.
    if (isEncryptedFile(path)) return encryption.isEnabled() ? serveDecrypted(request, path) : refuseWithoutKey();
    const spec = buildMediaResponse(request, path);
    return answerWith(spec, () => streamBody(path, spec));
  }

  return { mediaAllowed, serveMediaRequest };
}

/** The answer for a plain file, without its bytes. */
function buildMediaResponse(request: MediaRequest, path: string): RangeSpec {
  return buildRangeSpec(request, statSync(path).size, contentTypeFor(path));
}

function streamBody(path: string, { start, end }: RangeSpec): Readable {
  return createReadStream(path, { start, end, highWaterMark: READ_BYTES });
}

/** The file is opened when somebody reads the body, and closed when they stop. */
function answerWith({ status, headers, start, end }: RangeSpec, open: () => Readable): OriginAnswer {
  if (end < start) return { status, headers };
  return { status, headers, body: { [Symbol.asyncIterator]: () => open()[Symbol.asyncIterator]() } };
}
