type Extent = {
  /** The index after the end of the object. Null if the object is incomplete. */
  end: number | null;
  /** The characters that close everything that is still open. */
  missing: string;
};

function extentOf(text: string): Extent {
  const open: string[] = [];
  let isInString = false;
  for (let i = 0; i < text.length; i += 1) {
    const character = text.charAt(i);
    if (isInString) {
      if (character === '"') isInString = false;
      // The next character is escaped, whatever it is.
      if (character === '\\') i += 1;
      continue;
    }
    if (character === '"') isInString = true;
    else if (character === '{') open.push('}');
    else if (character === '[') open.push(']');
    else if (character === open.at(-1)) open.pop();
    if (open.length === 0) return { end: i + 1, missing: '' };
  }
  return { end: null, missing: (isInString ? '"' : '') + open.reverse().join('') };
}

/** Whether the reply ends in the middle of its object. */
export const isCutOff = (reply: string) => extentOf(reply.trim()).end === null;

/**
 * Parses the object at the beginning of a reply. If the reply was cut off, everything that is still open is closed, but
 * nothing is made up.
 */
export function repairTruncatedJson(reply: string): Record<string, unknown> | null {
  const text = reply.trim();
  if (!text.startsWith('{')) return null;
  const { end, missing } = extentOf(text);
  try {
    return JSON.parse(end === null ? text + missing : text.slice(0, end));
  } catch {
    return null;
  }
}
