import { createHash } from 'node:crypto';

/**
 * Returns an id for use in a file name or an object key. Ids also come from phones and side files, so one that could
 * lead to another folder, or is too long for a name, is replaced by its hash. Rows and requests keep the id itself.
 */
export function safeFileId(id: string): string {
  if (/^[A-Za-z0-9_-]{1,80}$/.test(id)) return id;
  return `id-${createHash('sha256').update(id).digest('hex').slice(0, 32)}`;
}
