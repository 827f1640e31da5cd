import { createReadStream, realpathSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import type { Readable } from 'node:stream';
import { createPool } from '../../core/job-pool';
import { codeOf } from '../../core/user-error';
import type { OriginAnswer, Pictures } from '../../platform';
import { isEncryptedFile } from '../encryption/encrypted-container';
import { isInside, liesBelow, statOf } from '../folders';
import { isMediaName, isUnsafeLink } from '../recording-file';
import { buildRangeSpec, type MediaRequest, type RangeSpec } from './byte-range';
import { buildImagePreviewResponse, previewMaxWidth } from './media-preview';
import { createSoundPeaks } from './sound-peaks';

/**
 * Only files in these folders are served. They are read again for each request, because accounts and libraries change.
 */
type MediaFolders = {
  /** The library folder of the account in use, and the root that the user chose. */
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
    /** Both throw unless the user owns the file. */
    plaintextSize: (path: string, userId: string) => number;
    readPlaintextRange: (path: string, userId: string, start: number, end: number) => Readable;
  };
  signedInUserId: () => string | null | undefined;
  /** May wait for the account service, so it is called only if the session doesn't say who is signed in. */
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

/** The error codes of files for which this computer has no key. */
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

/** Serves local media, so that windows can play and show library files. */
export function createMediaServer({ folders, encryption, signedInUserId, askUserId, pictures, ...given }: Outside) {
  const { log = console.error, whenNoCapture = async () => {} } = given;
  // Windows request many previews at once, and each can need a lot of memory.
  const previews = createPool(PREVIEWS_AT_ONCE);
  const soundPeaks = createSoundPeaks(whenNoCapture);

  const roots = () => Object.values(folders());

  const mediaAllowed = (path: string): boolean =>
    path !== '' && roots().some((root) => isInside(root, path)) && statOf(path) !== undefined;

  /**
   * Whether a file is private to the program. The user-data folder also has the settings, keys and catalogues of all
   * accounts. A library can be inside it.
   */
  function isPrivate(path: string): boolean {
    const { library, libraryRoot, userData } = folders();
    const inLibrary = [library, libraryRoot].some((root) => liesBelow(userData, root) && isInside(root, path));
    return isInside(userData, path) && !inLibrary && !isMediaName(path);
  }

  /** Says that the file exists but can't be opened yet: the keyring is locked, or the key has to be recovered. */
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
    const isServed = isOurs && !isPrivate(realpathSync.native(path)) && !isUnsafeLink(path, roots());
    if (!isServed || !statOf(path)?.isFile()) return refuse(403, 'Forbidden');

    const width = previewMaxWidth(request.url);
    const preview = width && (await previews.enqueue(() => buildImagePreviewResponse(path, width, pictures)));
    if (preview) return preview;
    const answer = await serveFile(request, path);
    const peaks = Number(searchParams.get('peaks'));
    // Only users who may hear the sound may see how loud it is.
    return peaks > 0 && answer.status === 200 ? servePeaks(path, peaks, request.signal) : answer;
  }

  async function serveFile(request: MediaRequest, path: string): Promise<OriginAnswer> {
    // Without a keyring the file can't be decrypted, and its bytes would only look like a damaged film.
    if (isEncryptedFile(path)) return encryption.isEnabled() ? serveDecrypted(request, path) : refuseWithoutKey();
    const spec = buildMediaResponse(request, path);
    return answerWith(spec, () => streamBody(path, spec));
  }

  return { mediaAllowed, serveMediaRequest };
}

/** Returns the response for a plain file, without its body. */
function buildMediaResponse(request: MediaRequest, path: string): RangeSpec {
  return buildRangeSpec(request, statSync(path).size, contentTypeFor(path));
}

function streamBody(path: string, { start, end }: RangeSpec): Readable {
  return createReadStream(path, { start, end, highWaterMark: READ_BYTES });
}

/** Opens the file when the body is read, and closes it when reading stops. */
function answerWith({ status, headers, start, end }: RangeSpec, open: () => Readable): OriginAnswer {
  if (end < start) return { status, headers };
  return { status, headers, body: { [Symbol.asyncIterator]: () => open()[Symbol.asyncIterator]() } };
}
