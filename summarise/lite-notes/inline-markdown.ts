/** Small models write markdown although they are told not to. These take it off again. */

const PICTOGRAPHS = /(?:\p{Extended_Pictographic}|\u{FE0F}|\u{200D})+\s*/gu;

/** Code fences, the marks of a heading, the bullet of a list and pictures, each only around the line. */
export const stripPrefixDecor = (line: string) =>
  line
    .replace(PICTOGRAPHS, '')
    .replace(/^\s*`{3,}\w*\s*/, '')
    .replace(/`{3,}\s*$/, '')
    .replace(/^\s*#{1,6}\s*/, '')
    .replace(/^\s*(?:[-*•]|\d{1,2}[.)])\s+/, '')
    .replace(/^\[[ xX]?\]\s+/, '')
    .trim();

/** All marks, also those within, and the punctuation at the end. A question mark stays. */
export function stripInlineMarkdown(text: string): string {
  let [before, rest] = ['', text.replace(/\*\*([^*]+)\*\*/g, '$1').trim()];
  while (rest !== before) {
    before = rest;
    rest = rest
      .replace(/^#{1,6}\s*/, '')
      .replace(/^\*{1,3}\s*/, '')
      .replace(/\*{1,3}[\s.!,;:]*$/, '')
      .replace(/^_+\s*/, '')
      .replace(/_+[\s.!,;:]*$/, '')
      .replace(/^\s*[-*•]\s+/, '')
      .replace(/[\s.!,;:]+$/, '')
      .trim();
  }
  return rest.replace(/^[\s*#_]+/, '').replace(/(?:[\s*_.!,;:]|\s#+)+$/, '');
}

/** A note as it is kept: without marks and full stops. */
export const tidyNote = (text: string) => stripInlineMarkdown(text).replace(/[.\s]+$/, '');
