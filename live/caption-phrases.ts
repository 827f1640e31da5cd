/** Decides when the open phrase of live captions grows, when it gets its own line, and where a long one is split. */

import {
  compactSpoken,
  novelSuffixAfterCommitted,
  phraseContainedIn,
  spokenOverlap,
  spokenWordList,
} from '../speech/spoken-text';

/** The longest caption line, in characters. */
export const LIVE_LINE_MAX_CHARS = Number(process.env.TAVLO_LIVE_LINE_MAX_CHARS) || 200;
const LIVE_LINE_MAX_WORDS = 44;
const LIVE_LINE_PEEL_MIN_WORDS = 10;
const LIVE_LINE_PEEL_MIN_CHARS = 48;

const SENTENCE_END = /[.!?]["'”]?$/;
const FIRST_SENTENCE = /^.*?[.!?]["'”]?(?=\s+\S)/;
const BETWEEN_SENTENCES = /(?<=[.!?]["'”]?)\s+/;

const endsSentence = (text: string) => SENTENCE_END.test(text.trimEnd());
const wordCount = (text: string) => spokenWordList(text).length;

export type LineMergeDecision = { kind: 'skip' } | { kind: 'append' | 'replace'; text: string };

/** Decides whether a text extends the previous line (`replace`), repeats it (`skip`) or is a new one (`append`). */
export function mergeSpokenLine(previous: string, next: string): LineMergeDecision {
  const [line, text] = [previous.trim(), next.trim()];
  if (!text) return { kind: 'skip' };
  if (!line || !spokenOverlap(line, text)) return { kind: 'append', text };
  const saysLess = compactSpoken(text).length < compactSpoken(line).length;
  return saysLess || text === line ? { kind: 'skip' } : { kind: 'replace', text };
}

/** Whether a line stops in the middle of a sentence, so that the next words can still be added to it. */
export const isUnfinishedLine = (line: string, gapSeconds: number) =>
  gapSeconds <= 10 && !endsSentence(line) && wordCount(line) <= 16;

/** Whether the next text belongs to the previous line, as the rest of its sentence. */
export function isContinuationFragment(previous: string, next: string, gapSeconds = 0): boolean {
  const [line, text] = [previous.trim(), next.trim()];
  const words = wordCount(text);
  if (!line || !text || gapSeconds > 12 || words > 8) return false;
  if (/^[a-z("'“-]/.test(text)) return true;
  return isUnfinishedLine(line, gapSeconds) || (words <= 3 && gapSeconds <= 8);
}

export function shouldCommitLiveText(phrase: string): boolean {
  const text = phrase.trim();
  const words = wordCount(text);
  return words >= 2 && (endsSentence(text) || words >= 6 || (words >= 4 && text.length >= 36));
}

/** Splits the first sentence off an open phrase that is too long for a line. Null if the phrase stays whole. */
export function peelLeadingLiveSentence(phrase: string): { head: string; tail: string } | null {
  const text = phrase.trim();
  if (text.length <= LIVE_LINE_MAX_CHARS) return null;
  const head = text.match(FIRST_SENTENCE)?.[0] ?? '';
  const isWorthALine = head.trim().length >= LIVE_LINE_PEEL_MIN_CHARS && wordCount(head) >= LIVE_LINE_PEEL_MIN_WORDS;
  return isWorthALine ? { head: head.trim(), tail: text.slice(head.length).trim() } : null;
}

/** Splits a long text into as few lines as possible, but never within a sentence. */
export function splitLongLiveCommit(phrase: string): string[] {
  const text = phrase.trim();
  if (!text) return [];
  if (text.length <= LIVE_LINE_MAX_CHARS && wordCount(text) <= LIVE_LINE_MAX_WORDS) return [text];
  const lines: string[] = [];
  for (const sentence of text.split(BETWEEN_SENTENCES)) {
    const longer = `${lines.at(-1)} ${sentence}`;
    if (lines.length > 0 && longer.length <= LIVE_LINE_MAX_CHARS) lines[lines.length - 1] = longer;
    else lines.push(sentence);
  }
  return lines;
}

/** Merges the open phrase with the recogniser's next result for it. */
export function extendLivePhrase(phrase: string, hearing: string): string {
  const [open, incoming] = [phrase.trim(), hearing.trim()];
  if (!open || !incoming) return open || incoming;
  if (phraseContainedIn(incoming, open)) return open;
  const isFuller = compactSpoken(incoming).length >= compactSpoken(open).length;
  if (isFuller || phraseContainedIn(open, incoming)) return incoming;
  const novel = novelSuffixAfterCommitted(open, incoming);
  return novel ? `${open} ${novel}`.replace(/\s+/g, ' ') : open;
}
