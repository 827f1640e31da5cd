/** Removes markdown, which models write even if they are told not to. */

import { withoutBullet } from '../../core/without-bullet';

const PICTOGRAPHS = /(?:\p{Extended_Pictographic}|\u{FE0F}|\u{200D})+\s*/gu;

/** Removes code fences, heading marks, bullets, checkboxes and emojis from a line. */
export const stripPrefixDecor = (line: string) =>
  withoutBullet(
    line
      .replace(PICTOGRAPHS, '')
      .replace(/`{3,}(?:\w+\s*$)?/g, '')
      .replace(/^\s*#{1,6}\s*/, ''),
  )
    .replace(/^\[[ xX]?\]\s+/, '')
    .trim();

/** Removes all markdown and the full stop. A question mark stays. */
const plainText = (line: string) =>
  withoutBullet(stripPrefixDecor(line).replace(/(?<!\w)(\*{1,3})(\S(?:[^*]*\S)?)\1/g, '$2'))
    // "[Dana] Send it"
    .replace(/^\[([^[\]]+)\](?=\s+[^\s|])/, '$1:')
    // "Send it [Dana, Friday]"
    .replace(/(?<=[^|:\s]\s)\[([^[\]]+)\]$/, '($1)')
    .replace(/\[([^[\]]+)\](?!\()/g, '$1')
    .replace(/^[\s*#_]+/, '')
    // The "#" in "Move it to C#" is part of a word.
    .replace(/(?:[\s*_.!,;:]|\s#+)+$/, '');

/** A line as it was written, and its plain text. */
export type Line = { written: string; text: string };

export const parseMarkdownLines = (text: string): Line[] =>
  text.split(/\r?\n/).map((written) => ({ written, text: plainText(written) }));
