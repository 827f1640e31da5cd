/**
 * The record in which a larger model writes its notes. The fixed shape makes it fill in lists instead of writing
 * markdown.
 */

type NotesAction = string | { owner?: string; task?: string };

export type NotesRecord = {
  summary: string[];
  decisions?: string[];
  actions?: NotesAction[];
  title?: string;
  tags?: string[];
};

const text = (maxLength: number) => ({ type: 'string', maxLength });
const list = (items: object, maxItems: number, minItems = 0) => ({ type: 'array', items, minItems, maxItems });

/** The lists come first, because a small model completes them better before it writes the summary. */
export const NOTES_SCHEMA = {
  type: 'object',
  properties: {
    actions: list(
      { type: 'object', properties: { owner: text(40), task: text(160) }, required: ['owner', 'task'] },
      12,
      1,
    ),
    decisions: list(text(200), 8),
    summary: list(text(240), 5, 2),
    title: text(80),
    tags: list(text(30), 5),
  },
  required: ['actions', 'decisions', 'summary', 'title', 'tags'],
};

/** Removes the list marker and extra spaces. */
export const tidyItem = (item: unknown) =>
  String(item ?? '')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^[-*](?: |$)/, '');

export const taskOf = (action: NotesAction) => tidyItem(typeof action === 'string' ? action : action.task);
export const ownerOf = (action: NotesAction) => tidyItem(typeof action === 'string' ? '' : action.owner);

/** Returns null if the answer isn't a complete record, for example because it was cut off. */
export function parseNotes(answer: string): NotesRecord | null {
  if (!answer.trim().startsWith('{')) return null;
  try {
    const notes = JSON.parse(answer) as NotesRecord;
    return Array.isArray(notes.summary) ? notes : null;
  } catch {
    return null;
  }
}

/** Whether the notes say too little, which happens if the transcript was too long for the model. */
export function thinNotes({ summary, decisions = [], actions = [] }: NotesRecord, words: number): boolean {
  const results = [...decisions.map(tidyItem), ...actions.map(taskOf)].filter(Boolean);
  return !summary.some(tidyItem) || results.length < Math.max(1, Math.floor(words / 1000));
}

type TitleAndTags = { title: string | null; tags: string[] };

export function titleAndTags({ title, tags }: Pick<NotesRecord, 'title' | 'tags'>): TitleAndTags {
  const written = String(title ?? '')
    .trim()
    .replace(/[.!?]+$/, '')
    .slice(0, 80);
  const list = Array.isArray(tags) ? tags.map((tag) => String(tag).trim().slice(0, 40)).filter(Boolean) : [];
  return { title: written || null, tags: list.slice(0, 5) };
}

/** Parses the record in an answer, and ignores any text around it. */
export function parseTitleTags(answer: string): TitleAndTags {
  try {
    return titleAndTags(JSON.parse(/\{[\s\S]*\}/.exec(answer)?.[0] ?? answer) ?? {});
  } catch {
    return { title: null, tags: [] };
  }
}
