import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileDigest } from './download';
import { codeOf, userError } from './user-error';

/** What tells a complete file from anything else that a server may send in its place. */
export type FileProof = {
  /** Size and digest of the published file, where they are known. */
  bytes?: number;
  sha256?: string;
  /** The characters with which every file of its kind begins. */
  mark?: string;
};

type Fetching = {
  /** Downloads the file to the path. With `resume`, it may continue an earlier download that was cut off. */
  fetch: (part: string, resume: boolean) => Promise<void>;
  /** What the user is told if another file arrives. */
  wrongFile: string;
  signal?: AbortSignal;
};

/**
 * Downloads a file beside its destination and moves it there once it is complete, because nothing checks a file at the
 * destination again.
 */
export async function downloadAtomically(path: string, proof: FileProof, { fetch, wrongFile, signal }: Fetching) {
  const { bytes = 0, sha256, mark = '' } = proof;
  const part = `${path}.part`;
  const size = async () => (await stat(part).catch(() => null))?.size ?? 0;
  const hasMark = async () => (await firstBytes(part, mark.length)) === mark;
  const hasDigest = async () => (await size()) === bytes && (await fileDigest(part, signal)) === sha256;

  await mkdir(dirname(path), { recursive: true });
  // An earlier run may have ended between the last byte and the check.
  if (sha256 && (await hasDigest())) return rename(part, path);
  if ((await size()) >= bytes) await rm(part, { force: true });
  try {
    await fetch(part, sha256 !== undefined);
  } catch (error) {
    // Recordings need the space.
    if (codeOf(error) === 'DISK_FULL') await rm(part, { force: true });
    throw error;
  }
  // If the server doesn't announce the size, a download that was cut off ends like a complete one.
  if ((await size()) < bytes && (await hasMark())) {
    throw userError('DOWNLOAD_CUT_OFF', 'The download was interrupted. Check your network and try again.');
  }
  if (!(await (sha256 ? hasDigest() : hasMark()))) {
    await rm(part);
    throw userError('WRONG_CHECKSUM', wrongFile);
  }
  await rename(part, path);
}

async function firstBytes(path: string, length: number): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length);
    return buffer.toString('latin1', 0, bytesRead);
  } finally {
    await file.close();
  }
}
