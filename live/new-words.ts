import { sliceFromWord, spokenWordList, suffixPrefixWordOverlap } from '../speech/spoken-text';

/** How many words must match to find settled words in a window. Fewer could match by chance. */
const ANCHOR_WORDS = 3;
/** How many words must match after the first one, which the start of the window may have cut in two. */
const WORDS_AFTER_CUT = 2;
/** How many of the last settled words may be wrong, because the end of their window cut through a word. */
const MOST_MISHEARD = 3;

/** Returns a phrase without the words at its start that repeat the end of the settled text. */
export function newWordsAfter(settled: string, phrase: string): string {
  const shared = suffixPrefixWordOverlap(settled, phrase, 1);
  return shared > 0 ? sliceFromWord(phrase, shared) : phrase;
}

/**
 * The same for a window of audio that began within the settled words, perhaps in the middle of one. Null if it contains
 * none of them.
 */
export function newWordsInWindow(settled: string, text: string): string | null {
  const beyond = newWordsAfter(settled, text);
  if (beyond !== text) return beyond;
  const whole = sliceFromWord(text, 1);
  const shared = suffixPrefixWordOverlap(settled, whole, WORDS_AFTER_CUT);
  if (shared > 0) return sliceFromWord(whole, shared);
  const [known, words] = [spokenWordList(settled), spokenWordList(text)];
  for (let misheard = 0; misheard <= MOST_MISHEARD; misheard += 1) {
    const end = known.length - misheard;
    const anchor = known.slice(Math.max(0, end - ANCHOR_WORDS), Math.max(0, end));
    const at = anchor.length === ANCHOR_WORDS ? lastIndexOfWords(words, anchor) : -1;
    if (at >= 0) return sliceFromWord(text, at + ANCHOR_WORDS + misheard);
  }
  return null;
}

function lastIndexOfWords(words: readonly string[], wanted: readonly string[]): number {
  for (let at = words.length - wanted.length; at >= 0; at -= 1) {
    if (wanted.every((word, i) => word === words[at + i])) return at;
  }
  return -1;
}
