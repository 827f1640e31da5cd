/** Reduces an English word to what its forms have in common: "launches" and "launched" are both about a launch. */
export const stemOf = (word: string) =>
  word
    .replace(/(?<=\p{L}{3})(?:ing|e[sd]?|(?<![isu])s)$/u, '')
    .replace(/(\p{L})\1$/u, '$1')
    .replace(/y$/, 'i');
