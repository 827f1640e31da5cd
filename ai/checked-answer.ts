import { userError } from '../core/user-error';

/** The longest answer that is accepted. A page that shows much more freezes for seconds. */
const LONGEST = 100_000;
/** Notes have headings even if very little was said. */
const LONGEST_OF_LITTLE = 10_000;
/** The longest title or list of tags. */
const LONGEST_NAMES = 2_000;
const NAMING = ['title', 'tags', 'velmo_ad_tags'];

/** Returns how long the answer to a task may be. Only a transcript may be as long as the one that was sent. */
function longestAnswer(task: string, sent: Record<string, unknown>): number {
  if (NAMING.includes(task)) return LONGEST_NAMES;
  const twice = 2 * JSON.stringify(sent).length;
  return task.endsWith('_transcript') ? twice : Math.min(LONGEST, twice + LONGEST_OF_LITTLE);
}

/** Returns the answer of the hosted AI. Throws if it is too long: a model in a loop writes megabytes. */
export function checkedAnswer(task: string, sent: Record<string, unknown>, answer: unknown): string {
  if (typeof answer !== 'string') return '';
  const text = answer.trim().replace(/^```\w*\n([\s\S]*)\n```$/, '$1');
  if (text.length > longestAnswer(task, sent)) {
    console.warn(`tavlo: the answer to ${task} has ${text.length} characters`);
    throw userError('ANSWER_REFUSED', 'Tavlo AI gave no usable answer. Try again in a moment.');
  }
  // Patterns that look for the end of a line are very slow in a long run of spaces.
  return text.replace(/[^\S\n]{100,}/g, ' ');
}
