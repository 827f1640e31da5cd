import { statfsSync } from 'node:fs';

/** Returns the free space on the disk of a folder, or null if the system doesn't tell. */
export function freeDiskBytes(folder: string): number | null {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize;
  } catch {
    return null;
  }
}
