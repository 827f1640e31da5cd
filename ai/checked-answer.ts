import { userError } from '../core/user-error';

/** A page stands still for seconds when it shows much more. */
const LONGEST = 100_000;
/** Even of a few words, notes have their headings. */
const LONGEST_OF_LITTLE = 10_000;
/** Of a title, or of tags. */
const LONGEST_NAMES = 2_000;
const NAMING = ['title', 'tags', 'velmo_ad_tags'];

/** Only a transcript comes back as long as it was, however long that is. */
function longestAnswer(task: string, sent: Record<string, unknown>): number {
  if (NAMING.includes(task)) return LONGEST_NAMES;
  const twice = 2 * JSON.stringify(sent).length;
  return task.endsWith('_transcript') ? twice : Math.min(LONGEST, twice + LONGEST_OF_LITTLE);
}

/** What the hosted AI has answered, if it can be an answer to that: one that runs into a loop writes megabytes. */
export function checkedAnswer(task: string, sent: Record<string, unknown>, answer: unknown): string {
  if (typeof answer !== 'string') return '';
  const text = answer.trim().replace(/^```\w*\n([\s\S]*)\n```$/, '$1');
  if (text.length > longestAnswer(task, sent)) {
    console.warn(`tavlo: the answer to ${task} has ${text.length} characters`);
    throw userError('ANSWER_REFUSED', 'Tavlo AI gave no usable answer. Try again in a moment.');
  }
  // Patterns that look for the end of a line go through a long run of blanks again and again.
  return text.replace(/[^\S\n]{100,}/g, ' ');
}
