import { codeOf } from '../core/user-error';

const FALLBACK = 'Could not transcribe this recording. Try again in a moment.';

/** The bridge adds this before the message, once for each window that has passed the error on. */
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;
const DISK_FULL = /no space left|quota exceeded|disk is full/i;
const FROM_THE_SYSTEM = /ENOENT|EACCES|EPERM|spawn /i;
const FROM_THE_CODE = /\bat .*? \(|statusCode|ECONNREFUSED|ECONNRESET/i;

/** Returns the message of an error, without what the bridge has added. */
export const plainErrorMessage = (error: unknown) =>
  stripRemotePrefix(error instanceof Error ? error.message : String(error ?? ''));

/** Whether the error was caused by a full disk. */
export const isDiskFull = (error: unknown): boolean => DISK_FULL.test(plainErrorMessage(error));

function stripRemotePrefix(message: string): string {
  let text = message;
  for (let times = 0; times < 4; times += 1) text = text.replace(BRIDGE_PREFIX, '');
  return text.trim();
}

/**
 * Returns the message to show when transcription or its tools fail. Our own messages are kept, and all others replaced.
 */
export function transcriptionFailureText(error: unknown, fallback = FALLBACK): string {
  const text = plainErrorMessage(error);
  if (!text) return fallback;
  if (DISK_FULL.test(text)) return 'There is not enough free disk space. Make some room, then try again.';
  if (/timed out|timeout/i.test(text)) {
    const isOurs = /network|download|preparing transcription/i.test(text);
    return isOurs ? text : 'Transcription timed out. Try again in a moment.';
  }
  // Instructions to install the transcriber by hand contain the path of a folder, so they may be long.
  if (codeOf(error) === 'TOOL_MISSING') return text;
  const isTechnical = FROM_THE_SYSTEM.test(text) || FROM_THE_CODE.test(text) || text.length > 240;
  return isTechnical || (text.length > 180 && text.includes('Error: ')) ? fallback : text;
}
