/**
 * Tells whether two texts say the same thing, and what one adds to the other. The recogniser hears the same words
 * several times, each time with other capitals, punctuation and edges.
 */

const SPOKEN_WORD = /[\p{L}\p{N}]+/gu;
const LEAST_SHARED_START = 0.7;

/** Lower case, with one blank for all between words: "Don't stop!" is "don t stop". */
export const normalizeSpoken = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

export const compactSpoken = (text: string) => normalizeSpoken(text).replaceAll(' ', '');

export const spokenWordList = (text: string) => normalizeSpoken(text).split(' ').filter(Boolean);

/** The text from its spoken word with that index on, as it was written. */
export function fromSpokenWord(text: string, index: number): string {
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

/** A text that starts with the other shares all of the shorter one. */
const startAlike = (a: SpokenForm, b: SpokenForm) =>
  prefixRatio(a.plain, b.plain) >= LEAST_SHARED_START || prefixRatio(a.compact, b.compact) >= LEAST_SHARED_START;

/** Whether both are hearings of the same words. One may go on where the other ends. */
export const spokenOverlap = (previous: string, next: string) => startAlike(spokenForm(previous), spokenForm(next));

/** The share of the fragment's words, from 0 to 1, that occur anywhere in the corpus. */
export function wordContainmentIn(fragment: string, corpus: string): number {
  const words = spokenWordList(fragment);
  const known = new Set(spokenWordList(corpus));
  return words.length === 0 ? 0 : words.filter((word) => known.has(word)).length / words.length;
}

/** Goes by characters, so that "art" is contained in "the start". */
export function phraseContainedIn(fragment: string, corpus: string): boolean {
  const phrase = normalizeSpoken(fragment);
  return phrase !== '' && normalizeSpoken(corpus).includes(phrase);
}

/** How many of the last words of the one are the first words of the other; 0 when fewer than the minimum. */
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

/** The next text without the words with which the prior one ends. */
export function trimNeighborWordOverlap(prior: string, next: string, minWords = 3): string {
  const shared = suffixPrefixWordOverlap(prior, next, minWords);
  return shared === 0 ? next : fromSpokenWord(next, shared);
}

/** What a candidate says beyond the committed text, in its own capitals and punctuation. */
export function novelSuffixAfterCommitted(committed: string, candidate: string): string {
  const text = candidate.trim();
  if (!text || !committed.trim()) return text;
  const words = spokenWordList(text);
  const known = spokenWordList(committed);
  const covered = sharedEdge(known, words, 1) || leadingWordsWithin(words, known.join(' '));
  return fromSpokenWord(text, covered);
}

/** A sliding window may start long before the end of what is committed. */
function leadingWordsWithin(words: readonly string[], committed: string): number {
  for (let count = words.length; count > 0; count -= 1) {
    if (committed.includes(words.slice(0, count).join(' '))) return count;
  }
  return 0;
}

const RUN_ON = /[.!?](?=\s+[a-z])/;
const LOWER_CASE_ONLY = /^[a-z0-9\s'’-]*$/;

/**
 * After the end of a sentence the recogniser sometimes runs on in lower case with what it has just written. Such a tail
 * goes.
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
