import { startupFailureMessage } from '../library/catalogue/schema-path';
import { downloadPage } from './updates';

/** These say themselves what is wrong, and the database has no part in it. */
const SELF_EXPLAINING = [
  'NO_DISPLAY',
  'NO_BROWSER',
  'BROWSER_FAILED',
  'WORKING_FOLDER_UNSAFE',
  'LIBRARY_FOLDER_UNUSABLE',
  'SETTINGS_UNREADABLE',
];

/** What the user reads about a start that failed. */
export function startupFailureText(error: unknown): string {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: string };
  return message && SELF_EXPLAINING.includes(String(code)) ? message : startupFailureMessage(error, downloadPage());
}
