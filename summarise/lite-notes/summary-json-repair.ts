type Extent = {
  /** Where the text after the object begins; none when the object has no end. */
  end: number | null;
  /** What would close everything that is open. */
  missing: string;
};

function extentOf(text: string): Extent {
  const open: string[] = [];
  let isInString = false;
  for (let i = 0; i < text.length; i += 1) {
    const character = text.charAt(i);
    if (isInString) {
      if (character === '"') isInString = false;
      // The next one is written, whatever it is.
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

/** Whether the model stopped in the middle of its object. */
export const isCutOff = (reply: string) => extentOf(reply.trim()).end === null;

/**
 * Reads the object with which a reply begins. What is still open at its end is closed, for the model may have had to
 * stop; nothing is guessed.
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
