import { explainedDiskFailure } from '../core/disk-failure';
import { startupFailureMessage } from '../library/catalogue/schema-path';
import { downloadPage } from './updates';

/** The messages of these errors already tell the user what is wrong. They have nothing to do with the database. */
const SELF_EXPLAINING = [
  'NO_DISPLAY',
  'NO_BROWSER',
  'BROWSER_FAILED',
  'LIBRARY_FOLDER_UNUSABLE',
  'SETTINGS_UNREADABLE',
];

/**
 * Returns what the user is told about a start that failed. `dataFolder` is where the program keeps everything except
 * the recordings.
 */
export function startupFailureText(error: unknown, dataFolder: string): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: string };
  if (message && SELF_EXPLAINING.includes(String(code))) return message;
  const full = `Tavlo needs some disk space to start, in the folder ${dataFolder}. Make some room and try again.`;
  const closed = `Tavlo is not allowed to write to its folder ${dataFolder}. Make sure that it belongs to you, with all that it holds.`;
  const sentences = { ENOSPC: full, EDQUOT: full, SQLITE_FULL: full, EACCES: closed, EPERM: closed, EROFS: closed };
  const explained = explainedDiskFailure(error, sentences);
  return explained === error ? startupFailureMessage(error, downloadPage()) : (explained as Error).message;
}
