/** The rules by which the Markdown of notes is read: on the pages that show notes, and in the field that edits them. */

const image = String.raw`!\[[^\]\n]*\]\((?:https?:\/\/|murri:\/\/|data:)[^\s)]*\)`;
const code = '`[^`\\n]+`';
/** Matches text that doesn't contain the sign and has no blank at either end, because "5 * 3 * 2" is a calculation. */
const without = (sign: string) => String.raw`[^${sign}\s](?:[^${sign}\n]*[^${sign}\s])?`;
const bold = String.raw`\*\*${without('*')}\*\*|__${without('_')}__`;
/** Only whole words are italic, because "120*80*40 cm" and "a*b*c" are calculations. */
const italic = String.raw`(?<!\w)\*${without('*')}\*(?!\w)`;
const link = String.raw`\[[^\]\n]+\]\((?:https?:\/\/|mailto:|murri:\/\/)[^\s)]+\)`;

/** Matches what isn't plain text within a line. At each position, the first alternative that fits counts. */
const INLINE_NOTE_TOKEN_PATTERN = new RegExp([image, code, bold, italic, link].join('|'), 'g');

export type NoteToken = { kind: 'text' | 'image' | 'code' | 'bold' | 'italic' | 'link'; text: string; target: string };

const between = (text: string, opening: string, closing: string) =>
  text.slice(text.indexOf(opening) + 1, text.indexOf(closing));

/** Returns the meaning of a match of the pattern. Formats inside it are ignored. */
function readNoteToken(token: string): NoteToken {
  const linked = () => ({ text: between(token, '[', ']'), target: token.slice(token.indexOf('](') + 2, -1) });
  if (token.startsWith('![')) return { kind: 'image', ...linked() };
  if (token.startsWith('`')) return { kind: 'code', text: token.slice(1, -1), target: '' };
  if (token.startsWith('**') || token.startsWith('__')) return { kind: 'bold', text: token.slice(2, -2), target: '' };
  if (token.startsWith('*')) return { kind: 'italic', text: token.slice(1, -1), target: '' };
  return { kind: 'link', ...linked() };
}

/** Splits a line into its pieces, in order and without gaps. */
export function noteTokens(line: string): NoteToken[] {
  const tokens: NoteToken[] = [];
  let end = 0;
  const plainUpTo = (start: number) => {
    if (start > end) tokens.push({ kind: 'text', text: line.slice(end, start), target: '' });
  };
  for (const { 0: token, index } of line.matchAll(INLINE_NOTE_TOKEN_PATTERN)) {
    plainUpTo(index);
    tokens.push(readNoteToken(token));
    end = index + token.length;
  }
  plainUpTo(line.length);
  return tokens;
}

/** Separates the lines within a list item or paragraph. */
export const LINE_BREAK = '\v';

/** The end of a line with two blanks, and an indented next line that isn't a list item or heading itself. */
const BREAK_IN_ITEM = / {2}\n {2,}(?!\s|(?:[-*+]|#+|\d+[.)])\s)/g;

/** Puts the lines of each list item on a single line, because notes are read line by line. */
export const joinItemLines = (text: string) => text.replace(BREAK_IN_ITEM, LINE_BREAK);

type NoteBlock =
  | { kind: 'image'; text: string; target: string }
  | { kind: 'heading'; level: 1 | 2 | 3; text: string }
  | { kind: 'bullets' | 'paragraph'; lines: string[] }
  | { kind: 'numbers'; lines: string[]; numbers: number[] };

const LONE_IMAGE = /^!\[([^\]]*)\]\(([^\s)]+)\)$/;
const BULLET = /^[-*]\s+(.+)$/;
const NUMBERED = /^\d+\.\s+(.+)$/;

/** Splits a note into blocks at blank lines. A heading is a block even without them. */
export const noteBlocks = (text: string) =>
  text
    .replaceAll('\r\n', '\n')
    .replace(/^#{1,3}\s.*$/gm, '\n$&\n')
    .split(/\n{2,}/)
    .map((block) => block.trim())
    .filter(Boolean);

const REMARK = /^_[^_\s].*_$/;

/** Separates a summary from the remarks that Tavlo has written below it: that it is only a quick summary, and why. */
export function splitRemarks(summary: string) {
  const blocks = noteBlocks(summary);
  const end = blocks.findLastIndex((block) => !REMARK.test(block)) + 1;
  return { text: blocks.slice(0, end).join('\n\n'), remarks: blocks.slice(end).map((block) => block.slice(1, -1)) };
}

export function readNoteBlock(block: string): NoteBlock {
  const [whole, alt = '', target = ''] = block.match(LONE_IMAGE) ?? [];
  if (whole) return { kind: 'image', text: alt, target };
  const [isHeading, signs = '', title = ''] = block.match(/^(#{1,3})\s+(.+)$/) ?? [];
  if (isHeading) return { kind: 'heading', level: signs.length as 1 | 2 | 3, text: title.trim() };

  const joined = joinItemLines(block);
  const lines = joined
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const without = (sign: RegExp) => lines.map((line) => line.replace(sign, '$1'));
  if (lines.every((line) => BULLET.test(line))) return { kind: 'bullets', lines: without(BULLET) };
  // Lists keep their numbers, because "31. Dezember" is a date in German. If a list contains another one, both are shown
  // as a single list, which needs numbers of its own.
  const numbers = /\n\s/.test(joined) ? [] : lines.map((line) => Number.parseInt(line, 10));
  if (lines.every((line) => NUMBERED.test(line))) return { kind: 'numbers', lines: without(NUMBERED), numbers };
  return { kind: 'paragraph', lines };
}

/**
 * Returns the host to which a target leads, or an empty text for our own. It reads the target like a browser, which
 * ignores some characters and completes addresses.
 */
export function foreignHost(target: string, page: string): string {
  const { protocol, host } = URL.canParse(target, page) ? new URL(target, page) : new URL(page);
  return /^https?:$/.test(protocol) && host !== new URL(page).host ? host : '';
}
