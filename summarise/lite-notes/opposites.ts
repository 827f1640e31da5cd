/** Recognises notes that say the opposite of each other. */

import { significantStems } from '../reading/significant-stems';
import { setSimilarity, sharedWords } from '../text-similarity';

const NEGATION = /\b(?:cannot|never|no|not|\w+n['’]t)\b/gi;

export const isNegated = (text: string) => (text.match(NEGATION)?.length ?? 0) % 2 === 1;

/** Words that are only used together with a "not". */
const BESIDE_NEGATION = /\b(?:anymore|either|ever|yet)\b/gi;

const subjectOf = (text: string) => significantStems(text.replace(NEGATION, '').replace(BESIDE_NEGATION, ''));

/** Whether one text says that something is so, and the other that it isn't. */
export const areOpposite = (a: string, b: string) =>
  isNegated(a) !== isNegated(b) && setSimilarity(subjectOf(a), subjectOf(b)) === 1;

/** Whether a sentence repeats a note without its "not". */
export function dropsNegation(sentence: string, note: string): boolean {
  if (!isNegated(note) || sentence.match(NEGATION)) return false;
  const subject = subjectOf(note);
  return subject.size > 1 && sharedWords(subject, subjectOf(sentence)) === subject.size;
}
