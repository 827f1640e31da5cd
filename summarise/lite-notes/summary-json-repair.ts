/** Reads an object that the model stopped writing in the middle: closes what is open, and removes nothing. */
export function repairTruncatedJson(reply: string): unknown {
  const text = reply.trim();
  if (!text.startsWith('{')) return null;
  return parsed(text) ?? parsed(text + missingEnd(text));
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function missingEnd(text: string): string {
  const open: string[] = [];
  let isInString = false;
  for (let i = 0; i < text.length; i += 1) {
    const character = text.charAt(i);
    if (character === '"') isInString = !isInString;
    else if (isInString) i += character === '\\' ? 1 : 0;
    else if (character === '{') open.push('}');
    else if (character === '[') open.push(']');
    else if (character === open.at(-1)) open.pop();
  }
  return (isInString ? '"' : '') + open.reverse().join('');
}
