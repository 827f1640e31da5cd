const FALLBACK = 'Could not transcribe this recording. Try again in a moment.';

/** The bridge puts these before the sentence, once for each window that has passed it on. */
const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:Error: )?/;
const ABOUT_TOOLS =
  /whisper-cli|Intel Macs|cannot download|not ready yet|did not install|Tavlo AI|no speech|missing ffmpeg|ffmpeg is not/i;
const FROM_THE_SYSTEM = /ENOENT|ENOSPC|EACCES|EPERM|spawn /i;
const FROM_THE_CODE = /\bat .*? \(|statusCode|ECONNREFUSED|ECONNRESET/i;

export function stripRemotePrefix(message: string): string {
  let text = message;
  for (let times = 0; times < 4; times += 1) text = text.replace(BRIDGE_PREFIX, '');
  return text.trim();
}

/** What the user reads when transcription or its tools fail: our own sentences as they are, nobody else's. */
export function publicMessage(error: unknown, fallback = FALLBACK): string {
  const text = stripRemotePrefix(error instanceof Error ? error.message : String(error ?? ''));
  if (!text) return fallback;
  if (/timed out|timeout/i.test(text)) {
    const isOurs = /network|download|preparing transcription/i.test(text);
    return isOurs ? text : 'Transcription timed out. Try again in a moment.';
  }
  if (ABOUT_TOOLS.test(text)) return text;
  const isTechnical = FROM_THE_SYSTEM.test(text) || FROM_THE_CODE.test(text) || text.length > 240;
  return isTechnical || (text.length > 180 && text.includes('Error: ')) ? fallback : text;
}
