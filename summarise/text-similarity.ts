/** Compares notes by their words. */

/** Returns the words in lower case, without punctuation. */
export const normalisedWords = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/** Returns the words in lower case, with a single space between them. */
export const normKey = (text: string) => normalisedWords(text).join(' ');

/** Stops reading a long text as soon as the answer is clear. */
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

/** Returns how many of all words are in both sets, from 0 to 1. Two empty sets are equal. */
export function setSimilarity(a: ReadonlySet<string>, b: ReadonlySet<string>): number {
  const shared = sharedWords(a, b);
  const all = a.size + b.size - shared;
  return all === 0 ? 1 : shared / all;
}
