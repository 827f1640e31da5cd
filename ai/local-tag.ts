import { distinctTags } from '../library/tags';

/** On recordings and meetings whose texts were written without the hosted service. */
export const LOCAL_TAG = 'local';

const isLocalTag = (tag: string) => tag.trim().toLowerCase() === LOCAL_TAG;

export const withoutLocalTag = (tags: readonly string[]) => tags.filter((tag) => !isLocalTag(tag));

export const markLocal = (tags: readonly string[], isLocal: boolean) =>
  isLocal ? distinctTags([...tags, LOCAL_TAG].map((tag) => tag.trim())) : withoutLocalTag(tags);
