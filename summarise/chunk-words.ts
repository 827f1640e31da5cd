import { formatLinePrefix, readLines } from '../core/transcript-line';

/**
 * A sentence, or a part of a very long one. If it isn't the first on its line, `speaker` has the time and name from the
 * beginning of that line.
 */
type Segment = { words: readonly string[]; speaker: string };

const wordCount = (segments: readonly Segment[]) => segments.reduce((sum, { words }) => sum + words.length, 0);

/**
 * Splits a text into pieces of about `size` words, between lines or sentences if possible. Each piece begins with the
 * end of the one before, so that what is said across a border is complete in one of them, and with the name of the
 * speaker.
 */
export function chunkWords(text: string, { size = 500, overlap = 50 } = {}): string[] {
  const carriedWords = Math.max(0, Math.min(overlap, Math.floor(size / 4)));
  const chunks: string[] = [];
  let chunk: Segment[] = [];
  let isNew = false;
  const close = () => {
    if (!isNew) return;
    chunks.push((chunk[0]?.speaker ?? '') + chunk.map(({ words }) => words.join(' ')).join('\n'));
    chunk = endOf(chunk, carriedWords);
    isNew = false;
  };
  for (const segment of segmentsOf(text, size)) {
    if (wordCount(chunk) + segment.words.length > size) close();
    chunk.push(segment);
    isNew = true;
  }
  close();
  return chunks;
}

function segmentsOf(text: string, size: number): Segment[] {
  const lines = text.split(/[\r\n]+/);
  return readLines(lines).flatMap((read, place) => {
    const speaker = read.speaker && `${formatLinePrefix(read)} `;
    const parts = (lines[place] ?? '').split(/(?<=[.!?])\s+/).flatMap((sentence) => {
      const words = sentence.split(/\s+/).filter(Boolean);
      return Array.from({ length: Math.ceil(words.length / size) }, (_, i) => words.slice(i * size, (i + 1) * size));
    });
    return parts.map((words, i) => ({ words, speaker: i ? speaker : '' }));
  });
}

/** Returns as many whole segments from the end as fit. If none does, returns the last words of the last one. */
function endOf(segments: readonly Segment[], words: number): Segment[] {
  let first = segments.length;
  while (first > 0 && wordCount(segments.slice(first - 1)) <= words) first -= 1;
  if (first < segments.length || words === 0) return segments.slice(first);
  return segments.slice(-1).map((last) => ({ ...last, words: last.words.slice(-words) }));
}
