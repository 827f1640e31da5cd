/** How a chat writes the formats of a note. */
export type NoteFormats = {
  bold: (text: string) => string;
  italic: (text: string) => string;
  link: (text: string, address: string) => string;
};

/** Links come first, because an address may contain the signs of the other formats. */
const FORMATTED = new RegExp(
  [
    String.raw`\[(?<name>[^\]\n]+)\]\((?<address>(?:https?:\/\/|mailto:)[^\s)]+)\)`,
    String.raw`(?<signs>\*\*|\b__)(?<bold>\S(?:[^\n]*?\S)?)\k<signs>`,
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
    const { name, address, bold, italic } = match.at(-1) as Record<string, string | undefined>;
    if (name && address) return write.link(name, address);
    if (bold) return write.bold(bold);
    return italic ? write.italic(italic) : '';
  });
