/**
 * Compares what two texts say, and finds what one adds to the other. The recogniser processes the same speech several
 * times, and each result has different capitals and punctuation, and begins and ends at other words.
 */

const SPOKEN_WORD = /[\p{L}\p{N}]+/gu;
const LEAST_SHARED_START = 0.7;

/** Returns the words in lower case, with one space between them: "Don't stop!" becomes "don t stop". */
export const normalizeSpoken = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

export const compactSpoken = (text: string) => normalizeSpoken(text).replaceAll(' ', '');

export const spokenWordList = (text: string) => normalizeSpoken(text).split(' ').filter(Boolean);

/** Returns the text from the word with this index on, with its original capitals and punctuation. */
export function sliceFromWord(text: string, index: number): string {
  const word = [...text.matchAll(SPOKEN_WORD)][index];
  return word ? text.slice(word.index).trim() : '';
}

function prefixRatio(a: string, b: string): number {
  const shorter = Math.min(a.length, b.length);
  let shared = 0;
  while (shared < shorter && a[shared] === b[shared]) shared += 1;
  return shorter === 0 ? 0 : shared / shorter;
}

type SpokenForm = { plain: string; compact: string };

function spokenForm(text: string): SpokenForm {
  const plain = normalizeSpoken(text);
  return { plain, compact: plain.replaceAll(' ', '') };
}

/** Whether two texts begin alike, which means with most of the shorter one. */
const startAlike = (a: SpokenForm, b: SpokenForm) =>
  prefixRatio(a.plain, b.plain) >= LEAST_SHARED_START || prefixRatio(a.compact, b.compact) >= LEAST_SHARED_START;

/** Whether both texts are results for the same speech. One of them may be longer. */
export const spokenOverlap = (previous: string, next: string) => startAlike(spokenForm(previous), spokenForm(next));

/** Returns the share of the fragment's words that occur anywhere in the corpus, from 0 to 1. */
export function wordContainmentIn(fragment: string, corpus: string): number {
  const words = spokenWordList(fragment);
  const known = new Set(spokenWordList(corpus));
  return words.length === 0 ? 0 : words.filter((word) => known.has(word)).length / words.length;
}

/** Compares characters instead of words, so "the start" contains "art". */
export function phraseContainedIn(fragment: string, corpus: string): boolean {
  const phrase = normalizeSpoken(fragment);
  return phrase !== '' && normalizeSpoken(corpus).includes(phrase);
}

/** Returns how many of the last words of one text are also the first words of the next; 0 if fewer than `minWords`. */
export function suffixPrefixWordOverlap(previous: string, next: string, minWords = 3): number {
  return sharedEdge(spokenWordList(previous), spokenWordList(next), minWords);
}

function sharedEdge(before: readonly string[], after: readonly string[], minWords: number): number {
  for (let count = Math.min(before.length, after.length); count >= Math.max(1, minWords); count -= 1) {
    const start = before.length - count;
    if (after.slice(0, count).every((word, i) => word === before[start + i])) return count;
  }
  return 0;
}

/** Returns the next text without the words that repeat the end of the prior one. */
export function trimNeighborWordOverlap(prior: string, next: string, minWords = 3): string {
  const shared = suffixPrefixWordOverlap(prior, next, minWords);
  return shared === 0 ? next : sliceFromWord(next, shared);
}

/** Returns what the candidate adds to the committed text, with its original capitals and punctuation. */
export function novelSuffixAfterCommitted(committed: string, candidate: string): string {
  const text = candidate.trim();
  if (!text || !committed.trim()) return text;
  const words = spokenWordList(text);
  const known = spokenWordList(committed);
  const covered = sharedEdge(known, words, 1) || leadingWordsWithin(words, known.join(' '));
  return sliceFromWord(text, covered);
}

/**
 * Returns how many words at the beginning occur in the committed text, at any place. A sliding window may begin long
 * before the end of that text.
 */
function leadingWordsWithin(words: readonly string[], committed: string): number {
  for (let count = words.length; count > 0; count -= 1) {
    if (committed.includes(words.slice(0, count).join(' '))) return count;
  }
  return 0;
}

const RUN_ON = /[.!?](?=\s+[a-z])/;
const LOWER_CASE_ONLY = /^[a-z0-9\s'’-]*$/;

/**
 * Removes a repetition at the end of a text. After a sentence, the recogniser sometimes continues in lower case with
 * the words that it has just written.
 */
export function dropRedundantRunOnTail(text: string): string {
  const whole = text.trim();
  const end = whole.search(RUN_ON) + 1;
  if (end === 0) return whole;
  const [head, tail] = [whole.slice(0, end), whole.slice(end).trim()];
  const words = spokenWordList(tail);
  const isRepetitive = words.length >= 12 && new Set(words).size < 0.55 * words.length;
  const containment = wordContainmentIn(tail, head);
  const isRunOn = LOWER_CASE_ONLY.test(tail) && (isRepetitive || containment >= 0.45);
  return isRunOn || containment >= 0.6 ? head : whole;
}
