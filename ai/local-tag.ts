/** On recordings and meetings whose texts were written without the hosted service. */
export const LOCAL_TAG = 'local';

const isLocalTag = (tag: string) => tag.trim().toLowerCase() === LOCAL_TAG;

export function withLocalTag(tags: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const tag of [...tags, LOCAL_TAG].map((name) => name.trim()).filter(Boolean)) {
    if (!kept.has(tag.toLowerCase())) kept.set(tag.toLowerCase(), tag);
  }
  return [...kept.values()];
}

export const withoutLocalTag = (tags: readonly string[]) => tags.filter((tag) => !isLocalTag(tag));
