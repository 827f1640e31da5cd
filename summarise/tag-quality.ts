/** Removes meaningless tags that models suggest. Everything that isn't clearly meaningless stays. */

/** A new tag that only consists of these words is removed. */
const FILLER: ReadonlySet<string> = new Set(
  `think thinking thought cool good great nice fine ok okay yes yeah no like know said say saying really just thing things
  stuff maybe want need make making get getting go going talk talking chat discussion discuss meeting meetings call calls
  update updates general misc miscellaneous other others various important new interesting awesome amazing fun funny basic
  simple easy hard quick quickly sure right well done do doing see look looking check checking work working help helpful
  use using try trying idea ideas question questions issue issues problem problems sync catch-up notes summary today
  tomorrow week weekly daily monthly quarterly yearly actually basically clearly currently exactly finally generally
  mainly mostly possibly probably recently usually joyful successful useful wonderful obvious previous serious json none
  tag tags topic topics`.split(/\s+/),
);

const MOST_TAGS = 5;
const MOST_WORDS = 3;
/** Words that keep their capitals, like "API", "APIs" or "iOS". */
const OWN_SPELLING = /^[A-Z\d]{2,5}s?$|[a-z][A-Z]/;

/** Removes what models write around a tag, as in `["Pricing"]`, `#pricing` or `Pricing.` */
export const normalizeTag = (tag: string) =>
  tag
    .replace(/^[#[{<"'\s`]+/, '')
    .replace(/[\]}>"'`.,;:!?]+$/, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 40);

function isTopic(tag: string): boolean {
  const words = tag.split(' ');
  return words.length <= MOST_WORDS && !words.every((word) => FILLER.has(word.toLowerCase())) && !/^\d+$/.test(tag);
}

const inLowerCase = (tag: string) =>
  tag
    .split(' ')
    .map((word) => (OWN_SPELLING.test(word) ? word : word.toLowerCase()))
    .join(' ');

/** Returns up to five topics. Tags that the user already has are always accepted, in the user's spelling. */
export function topicTags(tags: readonly string[], known: readonly string[] = []): string[] {
  const knownSpelling = new Map(known.map((tag) => [tag.trim().toLowerCase(), tag.trim()]));
  const taken = new Map<string, string>();
  for (const tag of tags.map(normalizeTag)) {
    const key = tag.toLowerCase();
    const spelling = knownSpelling.get(key) ?? (isTopic(tag) ? inLowerCase(tag) : '');
    if (spelling && !taken.has(key)) taken.set(key, spelling);
  }
  return [...taken.values()].slice(0, MOST_TAGS);
}
