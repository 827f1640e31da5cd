import { statfsSync } from 'node:fs';

/** What a folder's disk has room for; null when the system can't tell. */
export function freeDiskBytes(folder: string): number | null {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return null;
  }
}
