/** How a chat writes the formats of a note. */
export type NoteFormats = {
  bold: (text: string) => string;
  italic: (text: string) => string;
  link: (text: string, address: string) => string;
};

/** Code and links come first, because they may contain the signs of the other formats. */
const FORMATTED = new RegExp(
  [
    '(?<code>`[^`\\n]+`)',
    String.raw`\[(?<name>[^\]\n]+)\]\((?<address>(?:https?:\/\/|mailto:)[^\s)]+)\)`,
    String.raw`\*\*(?<bold>[^\s*](?:[^*\n]*[^*\s])?)\*\*`,
    String.raw`\b__(?<strong>[^\s_](?:[^_\n]*[^_\s])?)__`,
    String.raw`(?<![\w*])\*(?<italic>[^\s*](?:[^*\n]*[^\s*])?)\*(?![\w*])`,
    '^#{1,3} ',
  ].join('|'),
  'gm',
);

/**
 * Writes a note in the way of a chat. The share dialog gives it as Markdown, in which every address that the user types
 * is a link. Chats don't read Markdown: people would see its signs.
 */
export const formatNote = (note: string, write: NoteFormats) =>
  note.replace(FORMATTED, (...match) => {
    const { code, name, address, bold, strong, italic } = match.at(-1) as Record<string, string | undefined>;
    if (name && address) return write.link(name, address);
    const words = bold ?? strong;
    if (words) return write.bold(words);
    return italic ? write.italic(italic) : (code ?? '');
  });
