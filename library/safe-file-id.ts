import { createHash } from 'node:crypto';

/**
 * An id as it may stand in a file name or an object key. Ids come from phones and side files as well, so one that could
 * name another folder, or is too long for a name, is replaced by its digest. Rows and requests keep the id itself.
 */
export function safeFileId(id: string): string {
  if (/^[A-Za-z0-9_-]{1,80}$/.test(id)) return id;
  return `id-${createHash('sha256').update(id).digest('hex').slice(0, 32)}`;
}
