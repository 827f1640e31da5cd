/** Finds the words that tell what a sentence is about. */

import { stemOf } from '../../core/word-stem';
import { normalisedWords } from '../text-similarity';

/** Words that occur in any sentence. */
const COMMON = new Set(
  `a about after again all also am an and any are as at back be because been before between but by can could did do does for from
  get gets go goes going had has have he her here him his how i if in into is it its just let ll make me more my need needs no
  not now of off on one only or other our out over please re s shall she should so some still t than that the their them then
  there these they this those till to too until up us ve want was we were what when where which who will with would you your`.split(
    /\s+/,
  ),
);

export const significantStems = (text: string): ReadonlySet<string> =>
  new Set(
    normalisedWords(text)
      .filter((word) => !COMMON.has(word))
      .map(stemOf),
  );
