import type { TranscriptSegment } from './transcript-segment';

/**
 * Converts a time like "00:01:02,500" to milliseconds, and any other text to 0. The digits after the comma are taken as
 * milliseconds, even if there are fewer than three.
 */
function srtMillis(time: string): number {
  const found = /(\d+):(\d+):(\d+)[,.](\d+)/.exec(time);
  if (!found) return 0;
  const [hours, minutes, seconds, ms] = found.slice(1).map(Number) as [number, number, number, number];
  return ((hours * 60 + minutes) * 60 + seconds) * 1000 + ms;
}

/** Parses the subtitles that whisper-cli writes. */
export function parseSrt(subtitles: string): (TranscriptSegment & { endMs: number })[] {
  return subtitles
    .replaceAll('\r', '')
    .split(/\n\s*\n/)
    .flatMap((block) => {
      const lines = block.trim().split('\n');
      const timing = lines.findIndex((line) => line.includes('-->'));
      const text = lines
        .slice(timing + 1)
        .join(' ')
        .replace(/<[^>]*>/g, '')
        .trim();
      if (timing < 0 || !text) return [];
      const [start = '', end = ''] = (lines[timing] ?? '').split('-->');
      return [{ startMs: srtMillis(start), endMs: srtMillis(end), text }];
    });
}
