import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileDigest } from './download';
import { codeOf, userError } from './user-error';

/** How a whole file is told from anything else that a server may send in its place. */
export type FileProof = {
  /** Size and digest of the published file, where they are known. */
  bytes?: number;
  sha256?: string;
  /** What files of its kind begin with. */
  mark?: string;
};

type Fetching = {
  /** Brings the file to the path. With `resume` it may go on where an earlier download was cut off. */
  fetch: (part: string, resume: boolean) => Promise<void>;
  /** What the user reads when something else arrived. */
  wrongFile: string;
  signal?: AbortSignal;
};

/** Has a file downloaded beside its place and moves it there once it is whole: a file there is never looked at again. */
export async function fetchWhole(path: string, proof: FileProof, { fetch, wrongFile, signal }: Fetching) {
  const { bytes = 0, sha256, mark = '' } = proof;
  const part = `${path}.part`;
  const size = async () => (await stat(part).catch(() => null))?.size ?? 0;
  const hasMark = async () => (await firstBytes(part, mark.length)) === mark;
  const hasDigest = async () => (await size()) === bytes && (await fileDigest(part, signal)) === sha256;

  await mkdir(dirname(path), { recursive: true });
  // The program may have ended between the last byte and the check.
  if (sha256 && (await hasDigest())) return rename(part, path);
  if ((await size()) >= bytes) await rm(part, { force: true });
  try {
    await fetch(part, sha256 !== undefined);
  } catch (error) {
    // A recording needs the room.
    if (codeOf(error) === 'DISK_FULL') await rm(part, { force: true });
    throw error;
  }
  // Servers that don't tell the size end an interrupted file like a whole one.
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
