import { codeOf } from '../core/user-error';

const FALLBACK = 'Could not transcribe this recording. Try again in a moment.';

/** The bridge puts these before the sentence, once for each window that has passed it on. */
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;
const DISK_FULL = /no space left|quota exceeded|disk is full/i;
const FROM_THE_SYSTEM = /ENOENT|EACCES|EPERM|spawn /i;
const FROM_THE_CODE = /\bat .*? \(|statusCode|ECONNREFUSED|ECONNRESET/i;

/** The sentence of an error, without what the bridge has put before it. */
export const textOf = (error: unknown) =>
  stripRemotePrefix(error instanceof Error ? error.message : String(error ?? ''));

/** Whether it would go well with more room. */
export const isDiskFull = (error: unknown): boolean => DISK_FULL.test(textOf(error));

function stripRemotePrefix(message: string): string {
  let text = message;
  for (let times = 0; times < 4; times += 1) text = text.replace(BRIDGE_PREFIX, '');
  return text.trim();
}

/** What the user reads when transcription or its tools fail: our own sentences as they are, nobody else's. */
export function transcriptionFailureText(error: unknown, fallback = FALLBACK): string {
  const text = textOf(error);
  if (!text) return fallback;
  if (DISK_FULL.test(text)) return 'There is not enough free disk space. Make some room, then try again.';
  if (/timed out|timeout/i.test(text)) {
    const isOurs = /network|download|preparing transcription/i.test(text);
    return isOurs ? text : 'Transcription timed out. Try again in a moment.';
  }
  // How to install the transcriber by hand names a folder, and is as long as that is.
  if (codeOf(error) === 'TOOL_MISSING') return text;
  const isTechnical = FROM_THE_SYSTEM.test(text) || FROM_THE_CODE.test(text) || text.length > 240;
  return isTechnical || (text.length > 180 && text.includes('Error: ')) ? fallback : text;
}
