/** Letters that take their mark along wherever they go. */
const MARKED: Record<string, string> = { ø: 'o', ł: 'l', đ: 'd', ı: 'i', ß: 'ss', æ: 'ae', œ: 'oe' };

/**
 * A text as searches compare it: "zoe" finds "Zoë", also where a Mac has written the accent as a character of its own.
 */
export const searchKey = (text: string) =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    // What belongs together in other scripts comes together again.
    .normalize('NFKC')
    .replace(/[øłđıßæœ]/g, (letter) => MARKED[letter] ?? letter)
    .replace(/\s+/g, ' ')
    .trim();
