import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from './user-error';

/**
 * Reads the beginning of a file, or of all files in a folder, so that the system has it in memory. Code that then reads
 * these files synchronously doesn't block the process on a slow disk. Files that can't be read are skipped.
 */
export async function readAhead(path: string): Promise<void> {
  const file = await open(path, 'r').catch(() => null);
  const failure = await file?.read(Buffer.alloc(1), 0, 1, 0).then(() => null, codeOf);
  await file?.close();
  // Checking for a folder first would nearly double the time for thousands of files, and there are few folders.
  if (failure !== 'EISDIR') return;
  for (const name of await readdir(path).catch(() => [])) await readAhead(join(path, name));
}
