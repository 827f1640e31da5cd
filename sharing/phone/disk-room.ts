import { freeDiskBytes } from '../../core/free-disk';
import { userError } from '../../core/user-error';
import { workingFolder } from '../../core/working-folder';

/** What always stays free, whatever a phone sends, because somebody may be recording onto the same disk. */
const SPARE_BYTES = 512 * 1024 * 1024;

/** Throws if there isn't enough room for this many more bytes. */
export function requireRoom(bytes: number): void {
  const free = freeDiskBytes(workingFolder());
  if (free === null || free - bytes > SPARE_BYTES) return;
  throw userError('DISK_FULL', 'There is not enough free disk space for a recording from the phone.');
}
