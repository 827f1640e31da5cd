/** What the forms of an English word have in common: "launches" and "launched" are about a launch. */
export const stemOf = (word: string) =>
  word
    .replace(/(?<=\p{L}{3})(?:ing|e[sd]?|(?<![isu])s)$/u, '')
    .replace(/(\p{L})\1$/u, '$1')
    .replace(/y$/, 'i');
