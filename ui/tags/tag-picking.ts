import { searchKey } from '../../core/search-key';

const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();

export const hasTag = (tags: readonly string[], tag: string) => tags.some((other) => same(other, tag));
export const withoutTag = (tags: readonly string[], tag: string) => tags.filter((other) => !same(other, tag));

/** Returns what Enter adds: a known tag that begins with the text, or one that contains it, or the text itself. */
export function pickTag(typed: string, tags: readonly string[], known: readonly string[]): string {
  const needle = searchKey(typed);
  const matches = known.filter((tag) => !hasTag(tags, tag) && searchKey(tag).includes(needle));
  const pick = matches.find((tag) => searchKey(tag).startsWith(needle)) ?? matches[0];
  return (needle && pick) || typed.trim();
}

/** Whether the typed text can become a new tag. */
export const isNewTag = (typed: string, tags: readonly string[], known: readonly string[]) =>
  typed.trim() !== '' && !hasTag([...tags, ...known], typed.trim());
