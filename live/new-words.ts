import { fromSpokenWord, spokenWordList, suffixPrefixWordOverlap } from '../speech/spoken-text';

/** Fewer words occur by chance. */
const ANCHOR_WORDS = 3;
/** Where the first word may be cut in two, so many after it tell where it stands. */
const WORDS_AFTER_CUT = 2;
/** At its end a stretch of audio cuts words in two, which are then heard as others. */
const MOST_MISHEARD = 3;

/** What a phrase says beyond the settled text before it, with whose last words it may begin. */
export function newWordsAfter(settled: string, phrase: string): string {
  const shared = suffixPrefixWordOverlap(settled, phrase, 1);
  return shared > 0 ? fromSpokenWord(phrase, shared) : phrase;
}

/**
 * The same for a stretch of audio that began somewhere in the settled words, perhaps in the middle of one. Null when none
 * of them can be found in it.
 */
export function newWordsInWindow(settled: string, text: string): string | null {
  const beyond = newWordsAfter(settled, text);
  if (beyond !== text) return beyond;
  const whole = fromSpokenWord(text, 1);
  const shared = suffixPrefixWordOverlap(settled, whole, WORDS_AFTER_CUT);
  if (shared > 0) return fromSpokenWord(whole, shared);
  const [known, words] = [spokenWordList(settled), spokenWordList(text)];
  for (let misheard = 0; misheard <= MOST_MISHEARD; misheard += 1) {
    const end = known.length - misheard;
    const anchor = known.slice(Math.max(0, end - ANCHOR_WORDS), Math.max(0, end));
    const at = anchor.length === ANCHOR_WORDS ? lastIndexOfWords(words, anchor) : -1;
    if (at >= 0) return fromSpokenWord(text, at + ANCHOR_WORDS + misheard);
  }
  return null;
}

function lastIndexOfWords(words: readonly string[], wanted: readonly string[]): number {
  for (let at = words.length - wanted.length; at >= 0; at -= 1) {
    if (wanted.every((word, i) => word === words[at + i])) return at;
  }
  return -1;
}
