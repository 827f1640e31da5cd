import { compactSpoken, normalizeSpoken, spokenOverlap } from '../speech/spoken-text';

/** A caption line and its words for comparisons: with spaces between them (`plain`) and without (`compact`). */
export type SpokenLine = { line: string; plain: string; compact: string };

const STAMP = /^\[[^\]]+\]/;
/** Shorter texts could match by chance. */
const LEAST_KNOWN_CHARS = 10;
const MOST_RECENT_CHARS = 8000;

/** Returns the text of a line without its time stamp. */
export const bodyOf = (line: string) => line.trim().replace(STAMP, '').trim();

export const stampOf = (line: string) => STAMP.exec(line.trim())?.[0] ?? '';

export function readSpokenLine(line: string): SpokenLine {
  const plain = normalizeSpoken(bodyOf(line));
  return { line, plain, compact: plain.replaceAll(' ', '') };
}

export type SpokenLines = ReturnType<typeof createSpokenLines>;

/**
 * A list of lines that changes at its end, with all their words as one searchable text. Changes take no longer after a
 * whole day than at the start, because only the newest words are joined again.
 */
export function createSpokenLines() {
  const lines: (SpokenLine & { at: number })[] = [];
  let settled = '';
  let recent = '';

  const words = {
    last: (): SpokenLine | undefined => lines.at(-1),
    count: () => lines.length,
    lines: () => lines.map(({ line }) => line),

    add(line: SpokenLine) {
      lines.push({ ...line, at: settled.length + recent.length });
      recent += ` ${line.plain}`;
      if (recent.length < MOST_RECENT_CHARS) return;
      settled += recent.slice(0, MOST_RECENT_CHARS / 2);
      recent = recent.slice(MOST_RECENT_CHARS / 2);
    },

    removeLast() {
      const at = lines.pop()?.at ?? 0;
      if (at < settled.length) [settled, recent] = [settled.slice(0, at), ''];
      else recent = recent.slice(0, at - settled.length);
    },

    /** Compares characters, so a match may also span several lines. */
    include: (plain: string) => settled.includes(plain) || (settled.slice(-plain.length) + recent).includes(plain),

    /** Whether the lines already contain a phrase, or the last line is almost the same. */
    alreadySay(phrase: string): boolean {
      const compact = compactSpoken(phrase);
      if (compact.length < LEAST_KNOWN_CHARS) return false;
      if (words.include(normalizeSpoken(phrase)) || lines.some((line) => line.compact === compact)) return true;
      const last = lines.at(-1)?.compact ?? '';
      return Math.abs(last.length - compact.length) <= 6 && spokenOverlap(last, phrase);
    },
  };
  return words;
}
