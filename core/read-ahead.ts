import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Reads where a file begins, or all files of a folder. Whoever looks at them next finds that in memory, so that a slow
 * disk holds up nobody else. What cannot be read is passed over.
 */
export async function readAhead(path: string): Promise<void> {
  const inside = await readdir(path).catch(() => null);
  if (inside) for (const name of inside) await readAhead(join(path, name));
  else {
    const file = await open(path, 'r').catch(() => null);
    await file?.read(Buffer.alloc(1), 0, 1, 0).catch(() => {});
    await file?.close();
  }
}
