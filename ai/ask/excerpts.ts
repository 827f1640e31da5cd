import type { AskExcerpt, AskMeeting, AskSource } from './ask-meeting';

const CHARS_PER_TOKEN = 4;
/** What the line above an excerpt takes. */
const HEADER_TOKENS = 20;

export const LONGEST_SUMMARY = 3000;

export const excerptOf = ({ id, title, date }: AskMeeting, kind: AskExcerpt['kind'], text: string): AskExcerpt => ({
  id,
  title,
  date,
  kind,
  text,
});

/** Takes excerpts for as long as there is room; a large one that doesn't fit keeps no smaller one out. */
export function createExcerpts(budgetTokens: number) {
  const taken: AskExcerpt[] = [];
  let room = budgetTokens;
  return {
    taken,
    take(excerpt: AskExcerpt) {
      const tokens = Math.ceil(excerpt.text.length / CHARS_PER_TOKEN) + HEADER_TOKENS;
      const isKnown = taken.some(({ id, kind }) => id === excerpt.id && kind === excerpt.kind);
      if (!excerpt.text || isKnown || tokens > room) return;
      taken.push(excerpt);
      room -= tokens;
    },
  };
}

const FOUND_NOTHING = /\b(?:could|can|did)(?:n['’]t| ?not) find\b/i;

/** The meetings that an answer was made from, each once: none when it has found nothing in them. */
export function sourcesOf(answer: string, excerpts: readonly AskExcerpt[]): AskSource[] {
  // Some answers say first what is missing, and then cite what there is.
  if (FOUND_NOTHING.test(answer) && !excerpts.some(({ title }) => answer.includes(`[${title}`))) return [];
  const sources = new Map<string, AskSource>();
  for (const { id, title, date } of excerpts) if (!sources.has(id)) sources.set(id, { id, title, date });
  return [...sources.values()];
}

/** The excerpts as a model reads them. */
export const excerptBody = (excerpts: readonly AskExcerpt[]): string =>
  excerpts
    .map(({ title, date, kind, text }) => `[${title}, ${date || 'undated'}] (${kind})\n${text}`)
    .join('\n\n---\n\n') || '(none)';
