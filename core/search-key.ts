/** Letters whose mark Unicode can't separate from them. */
const MARKED: Record<string, string> = { ø: 'o', ł: 'l', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae', œ: 'oe' };

/**
 * Converts a text to the form that searches compare, so that "zoe" finds "Zoë", even if a Mac has written the accent as
 * a separate character.
 */
export const searchKey = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    // Joins the letters and marks of other scripts again.
    .normalize('NFKC')
    .replace(/[øłđıßæœ]/g, (letter) => MARKED[letter] ?? letter)
    .replace(/\s+/g, ' ')
    .trim();

/**
 * Moves those people to the front whose name, or a word in it, begins with the typed text. The text may also be part of
 * every colleague's address, like "om" of "acme.com".
 */
export function namedFirst<Person>(found: readonly Person[], typed: string, nameOf: (person: Person) => string) {
  const text = searchKey(typed);
  const isNamed = (person: Person) => ` ${searchKey(nameOf(person))}`.includes(` ${text}`);
  return [...new Set([...found.filter(isNamed), ...found])];
}
