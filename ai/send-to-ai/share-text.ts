/** Makes the text for other companies' programs: a summary, never the transcript or the user's own notes. */

import { readLines } from '../../core/transcript-line';
import { userError } from '../../core/user-error';
import { TAGGED_TRANSCRIPT_OPENING } from '../../speech/format-transcript';
import { CAPTURE_NOTES_HEADING, LIVE_NOTES_HEADING, stripHeaderLines } from '../notes-document';
import { holdsQuickSummary } from '../quick-summary';
import { detectSummaryWriter, isPlaceholderSummary } from '../replace-summary';

const USER_NOTES = new RegExp(`${CAPTURE_NOTES_HEADING}|${LIVE_NOTES_HEADING}`);
/** A summary may consist entirely of a quote if it has no more characters than this. */
const LONGEST_QUOTE = 60;
/**
 * How many characters of the transcript any summary may quote. Steps and wishes are best left as they were said, and
 * can fill a minute.
 */
const MAY_BE_QUOTED = 750;

/** Returns the lines without times, names and bullets. */
const textsOf = (text: string) =>
  readLines(text.split(/\r?\n/).map((line) => line.replace(/^\s*[-*]\s+/, ''))).map((line) => line.text);

const wordsOf = (text: string) => (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' ');

/** Whether a summary is the transcript or a long piece of it, or holds most of its sentences. */
function isTranscriptLike(summary: string, transcript: string): boolean {
  const whole = transcript.trim();
  if (summary.includes(TAGGED_TRANSCRIPT_OPENING) || (whole && summary.includes(whole))) return true;
  const shown = ` ${wordsOf(textsOf(summary).join(' '))} `;
  const sentences = textsOf(transcript).flatMap((text) => text.split(/(?<=[.!?])\s+/).map(wordsOf));
  const said = sentences.filter(Boolean).join(' ');
  const quoted = sentences.filter((sentence) => sentence && shown.includes(` ${sentence} `)).join(' ');
  if (quoted.length > Math.max(MAY_BE_QUOTED, said.length / 2)) return true;
  const told = wordsOf(textsOf(summary.replace(/^#.*$/gm, '')).join(' '));
  return told.length > LONGEST_QUOTE && (told === said || ` ${said} `.includes(shown));
}

type Source = { summary: string; transcript: string };

/**
 * Returns the summary between a line above and one below it. Throws if there is none, or only one that consists of what
 * was said, like a quick summary.
 */
export function textToShare(
  { summary, transcript }: Source,
  { header, shareLine }: Record<'header' | 'shareLine', string>,
) {
  const body = stripHeaderLines(summary.split(USER_NOTES)[0]);
  // Such a summary isn't shared. The window recognises the error and shows a sentence of its own.
  const isOfSpeech = holdsQuickSummary(body) || isTranscriptLike(body, transcript);
  if (isPlaceholderSummary(detectSummaryWriter(body)) || isOfSpeech) {
    throw userError('no-summary', 'no-summary');
  }
  const parts = [header, body, shareLine].map((part) => part.trim());
  return `${parts.filter(Boolean).join('\n\n')}\n`;
}

export function summaryToHtml(text: string): string {
  const escaped = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
  return `<div>${escaped.replaceAll('\n', '<br>')}</div>`;
}
