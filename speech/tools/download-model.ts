import { mkdir, open, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { fileDigest } from '../../core/download';
import { userError } from '../../core/user-error';
import { follow } from './download-sources';

/** How a whole model file is told from anything else that a server may send in its place. */
export type ModelProof = {
  /** Size and digest of the published file, where they are known. */
  bytes?: number;
  sha256?: string;
  /** Otherwise at least what files of its kind begin with. */
  mark?: string;
};

type Following = Parameters<typeof follow>[2];

/** Downloads a model beside its place and moves it there once it is whole: a file there is never looked at again. */
export async function downloadModel(address: string, path: string, proof: ModelProof, following?: Following) {
  const { bytes, sha256, mark = '' } = proof;
  const part = `${path}.part`;
  await mkdir(dirname(path), { recursive: true });
  try {
    await follow(address, part, { ...following, resume: sha256 !== undefined });
  } catch (error) {
    // A recording needs the room.
    if ((error as { code?: string }).code === 'DISK_FULL') await rm(part, { force: true });
    throw error;
  }
  const isWhole = sha256
    ? (await stat(part)).size === bytes && (await fileDigest(part, following?.signal)) === sha256
    : (await firstBytes(part, mark.length)) === mark;
  if (!isWhole) {
    await rm(part);
    throw userError('WRONG_CHECKSUM', 'The download of Tavlo AI did not match its checksum, so it was not installed.');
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
