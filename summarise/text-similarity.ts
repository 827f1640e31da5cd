/** Tells whether two notes say the same, by their words. */

/** In lower case, without the signs between them. */
export const normalisedWords = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** Lower case, with one blank for all between words. */
export const normKey = (text: string) => normalisedWords(text).join(' ');

/** Reads a long text only as far as it must. */
export function hasMoreWordsThan(limit: number, text: string): boolean {
  const word = /[\p{L}\p{N}]+/gu;
  for (let count = 0; count <= limit; count += 1) if (!word.test(text)) return false;
  return true;
}

export const wordSet = (text: string) => new Set(normalisedWords(text));

export function sharedWords(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  let shared = 0;
  for (const word of a) if (b.has(word)) shared += 1;
  return shared;
}

/** The share of all words that both have, from 0 to 1; two empty sets are equal. */
export function setSimilarity(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const shared = sharedWords(a, b);
  const all = a.size + b.size - shared;
  return all === 0 ? 1 : shared / all;
}
