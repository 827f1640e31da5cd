import { WEEKDAYS } from '../../summarise/reading/resolve-relative-due';
import type { AskExcerpt, AskMeeting, AskSource } from './ask-meeting';

const CHARS_PER_TOKEN = 4;
/** The tokens of the line above an excerpt. */
const HEADER_TOKENS = 20;

export const LONGEST_SUMMARY = 3000;

export const excerptOf = ({ id, title, date }: AskMeeting, kind: AskExcerpt['kind'], text: string): AskExcerpt => ({
  id,
  title,
  date,
  kind,
  text,
});

/** Collects excerpts while there is room. If a large one doesn't fit, smaller ones can still be added. */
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

const PLACES = 'excerpts?|meetings?|notes|summar(?:y|ies)|transcripts?';
const NOTHING_FOUND = [
  "(?:could|can|did)(?:n['’]t| ?not) find|unable to find|I (?:do|can|could)(?:n['’]t| ?not) (?:have|see)",
  `(?:${PLACES}) (?:do|does|did)(?:n['’]t| not)|(?:none of|nothing in) (?:the|these|your) [\\w ]*(?:${PLACES})`,
  "(?:is|are|was|were)(?:n['’]t| not) (?:mentioned|discussed|specified)|no (?:information|mention|record)|nothing about",
];
/** Only looks at the first sentence, because other answers say at the end what is missing. */
const FOUND_NOTHING = new RegExp(`^[^.]*\\b(?:${NOTHING_FOUND.join('|')})\\b`, 'i');

/** Between a title and its date: "Budget (2026-03-10)", "Budget on 2026-03-10". */
const BEFORE_DATE = /^\W*(?:(?:from|of|on) )?/;

/** Returns the meetings that an answer names, or else all that it was made from; none if it has found nothing. */
export function sourcesOf(answer: string, excerpts: readonly AskExcerpt[]): AskSource[] {
  const read = [...new Map(excerpts.map(({ id, title, date }) => [id, { id, title, date }])).values()];
  const cited = read.filter(({ title, date }) =>
    answer.split(title).some((rest, i) => i > 0 && rest.replace(BEFORE_DATE, '').startsWith(date)),
  );
  const named = cited.length ? cited : read.filter(({ title }) => answer.includes(title));
  if (named.length) return named;
  return FOUND_NOTHING.test(answer) ? [] : read;
}

export const BETWEEN_EXCERPTS = '\n\n---\n\n';

/** Names the weekday as well, because models often get it wrong. */
function headerOf({ title, date, kind }: AskExcerpt): string {
  const weekday = WEEKDAYS[new Date(date).getUTCDay()];
  return `[${title}, ${date || 'undated'}] (${weekday ? `${kind}, ${weekday}` : kind})`;
}

/** The excerpts as a model reads them. */
export const excerptBody = (excerpts: readonly AskExcerpt[]): string =>
  excerpts.map((excerpt) => `${headerOf(excerpt)}\n${excerpt.text}`).join(BETWEEN_EXCERPTS) || '(none)';
