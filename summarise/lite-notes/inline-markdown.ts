/** Small models write markdown although they are told not to. These take it off again. */

import { withoutBullet } from '../../core/without-bullet';

const PICTOGRAPHS = /(?:\p{Extended_Pictographic}|\u{FE0F}|\u{200D})+\s*/gu;

/** Code fences, the marks of a heading, the bullet of a list and pictures, each only around the line. */
export const stripPrefixDecor = (line: string) =>
  withoutBullet(
    line
      .replace(PICTOGRAPHS, '')
      .replace(/^\s*`{3,}\w*\s*/, '')
      .replace(/`{3,}\s*$/, '')
      .replace(/^\s*#{1,6}\s*/, ''),
  )
    .replace(/^\[[ xX]?\]\s+/, '')
    .trim();

/** A note as it is kept: without marks around and within it, and without its full stop. A question mark stays. */
export const stripInlineMarkdown = (text: string) =>
  text
    .replace(/\*\*([^*]+)\*\*/g, '$1')
    .trim()
    .replace(/^[[(]([^()[\]]+)[)\]]$/, '$1')
    .replace(/^(?:[\s*#_]|[-•]\s)+/, '')
    .replace(/(?:[\s*_.!,;:]|\s#+)+$/, '');
