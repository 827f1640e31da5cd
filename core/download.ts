import { createHash } from 'node:crypto';
import { createReadStream, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { codeOf, userError } from './user-error';

const REDIRECT_LIMIT = 8;
const SILENCE_LIMIT_MS = 60_000;
const SIGN_IN_FIRST =
  'Tavlo received a web page instead of the download. Your network may want you to sign in first: open any page in your browser, then try again.';

export type DownloadOptions = {
  /**
   * Continues an earlier download of this file that was cut off. Only for files that are checked afterwards, because
   * the two parts may come from different versions.
   */
  resume?: boolean;
  /** Digest of the wanted file. Some servers announce theirs, and a file with another digest isn't downloaded. */
  sha256?: string;
  signal?: AbortSignal;
  /** `totalBytes` is 0 while the size is not known. */
  onProgress?: (receivedBytes: number, totalBytes: number) => void;
  /** The download fails if the server sends nothing for this long. */
  silenceLimitMs?: number;
};

/** Downloads a file to the path. If the download fails, the part that has arrived stays there. */
export async function download(address: string, path: string, options: DownloadOptions = {}): Promise<void> {
  const { resume = false, sha256, signal, onProgress, silenceLimitMs = SILENCE_LIMIT_MS } = options;
  const silence = new AbortController();
  const timer = setTimeout(() => {
    silence.abort(userError('DOWNLOAD_STALLED', 'The download stopped. Check your network and try again.'));
  }, silenceLimitMs);
  const ending = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal;
  try {
    const held = resume ? (statSync(path, { throwIfNoEntry: false })?.size ?? 0) : 0;
    let answer = await request(address, held, ending, sha256);
    // The server has no more bytes than were received before, so there is nothing to resume.
    if (held && answer.status === 416) answer = await request(address, 0, ending, sha256);
    const goesOn = held > 0 && answer.status === 206;
    if (!answer.body || (answer.status !== 200 && !goesOn)) {
      await answer.body?.cancel();
      throw refused(answer.status);
    }
    // On trains and in hotels, the network answers every request with a web page until the user has signed in. The part
    // that was received before is kept.
    if (answer.headers.get('content-type')?.startsWith('text/html')) {
      await answer.body.cancel();
      throw userError('DOWNLOAD_INTERCEPTED', SIGN_IN_FIRST);
    }

    let received = goesOn ? held : 0;
    const announced = Number(answer.headers.get('content-length')) || 0;
    const total = announced && announced + received;
    const file = await open(path, goesOn ? 'a' : 'w');
    const receive = async (body: ReadableStream<Uint8Array>) => {
      // Writes each piece itself, because a stream would discard what isn't written yet when the connection breaks.
      for await (const piece of body) {
        timer.refresh();
        await file.writeFile(piece);
        received += piece.length;
        onProgress?.(received, total);
      }
    };
    try {
      // If the body isn't compressed in the way that its header says, reading it can hang and ignore the signal.
      await Promise.race([receive(answer.body), whenAborted(ending)]);
      await file.sync();
    } finally {
      await file.close();
    }
    if (total && received !== total) throw new Error(`${received} of ${total} bytes arrived`);
  } catch (error) {
    if (ending.aborted) throw ending.reason;
    throw explained(error);
  } finally {
    clearTimeout(timer);
  }
}

/** A busy server (`DOWNLOAD_BUSY`) can be asked again later: it has had too many requests, or a problem of its own. */
function refused(status: number) {
  const code = status === 429 || status >= 500 ? 'DOWNLOAD_BUSY' : 'DOWNLOAD_REFUSED';
  return Object.assign(userError(code, `Download failed (${status}).`), { status });
}

const whenAborted = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => {
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener('abort', () => reject(signal.reason), { once: true });
  });

/** Follows redirects itself, so that it can refuse those to another file or to an unsafe address. */
async function request(address: string, from: number, signal: AbortSignal, sha256?: string): Promise<Response> {
  const headers = {
    'User-Agent': 'tavlo',
    // Without compression, the announced size is that of the file.
    'Accept-Encoding': 'identity',
    ...(from ? { Range: `bytes=${from}-` } : {}),
  };
  for (let redirects = 0; ; redirects += 1) {
    const answer = await fetch(address, { headers, redirect: 'manual', signal });
    const location = answer.headers.get('location');
    if (answer.status < 300 || answer.status > 399 || !location) return answer;
    await answer.body?.cancel();
    const [, digest] = /^"([\da-f]{64})"$/.exec(answer.headers.get('x-linked-etag') ?? '') ?? [];
    if (sha256 && digest && digest !== sha256) {
      throw userError('DOWNLOAD_REPLACED', 'The maker of this file has replaced it. Update Tavlo, then try again.');
    }
    if (redirects === REDIRECT_LIMIT) throw userError('DOWNLOAD_REFUSED', 'Too many redirects.');
    const next = new URL(location, address).href;
    if (address.startsWith('https:') && !next.startsWith('https:')) {
      throw userError('DOWNLOAD_REFUSED', 'The download leads to an address that is not safe.');
    }
    address = next;
  }
}

function explained(error: unknown) {
  const code = codeOf(error);
  if (code?.startsWith('DOWNLOAD_')) return error;
  if (code === 'ENOSPC') return userError('DISK_FULL', 'There is not enough free disk space for this download.', error);
  // Errors of the disk name a path; all others come from the connection.
  if (error instanceof Error && 'syscall' in error && 'path' in error) return error;
  return userError('DOWNLOAD_CUT_OFF', 'The download was interrupted. Check your network and try again.', error);
}

/** The SHA-256 of a whole file, in hexadecimal digits. */
export async function fileDigest(path: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path, { signal })) hash.update(piece);
  return hash.digest('hex');
}
