/**
 * Adds the phrase that an engine is hearing to the settled captions, which are a single text here. Engines repeat
 * themselves in different ways: by whole windows, by growing phrases, or by the rest of a sentence. Offsets are in
 * milliseconds.
 *
 * Nothing in the program uses this, because no current engine needs it: captions come from `caption-core.ts`.
 */

import { compactSpoken, spokenOverlap, spokenWordList } from '../speech/spoken-text';
import { appendTimedFinal, lastLineOf, nonEmptyLines, proseAlreadyContains, stamped } from './caption-lines';
import { isContinuationFragment } from './caption-phrases';
import { bodyOf } from './spoken-lines';

const SAME_PHRASE_SECONDS = 6;
const REPLACED_WITHIN_SECONDS = 4;

const secondsAt = (offsetMs: number) => (Number.isFinite(offsetMs) ? Math.max(0, Math.round(offsetMs / 1000)) : 0);
const ended = (text: string) => (text ? `${text}\n` : '');
const longerOf = (old: string, fresh: string) =>
  compactSpoken(fresh).length >= compactSpoken(old).length ? fresh : old;

/** Whether the phrase overlaps with the line, but begins somewhere in the middle of it. */
const goesOnFrom = (body: string, phrase: string) =>
  spokenOverlap(body, phrase) && spokenWordList(phrase)[0] !== spokenWordList(body)[0];

/** Adds a settled phrase. One that follows within a few seconds is merged into the last line. */
export function appendTimedFinalStream(prose: string, phrase: string, seconds: number): string {
  const text = phrase.trim();
  if (!text || proseAlreadyContains(prose, text)) return prose;
  const last = lastLineOf(prose);
  if (!last.body || seconds - last.seconds > SAME_PHRASE_SECONDS) return appendTimedFinal(prose, text, seconds);
  return last.replaced(goesOnFrom(last.body, text) ? `${last.body} ${text}` : longerOf(last.body, text));
}

/** Returns the text of an audio window, or nothing if it is settled already. */
export function streamWindowPartial(prose: string, heard: string): string {
  const text = heard.trim();
  const isSettled = proseAlreadyContains(prose, text) || compactSpoken(text) === compactSpoken(lastLineOf(prose).body);
  return isSettled ? '' : text;
}

/** Adds the open phrase, as part of the last line if possible. */
export function appendStreamPartialTail(prose: string, partial: string, offsetMs: number): string {
  const text = partial.trim();
  const last = lastLineOf(prose);
  if (!text || proseAlreadyContains(prose, text)) return ended(prose.trim());
  const seconds = secondsAt(offsetMs);
  const isRest = isContinuationFragment(last.body, text, Math.max(0, seconds - last.seconds));
  if (last.body && (isRest || spokenOverlap(last.body, text))) {
    const isJoined = isRest || goesOnFrom(last.body, text);
    return ended(last.replaced(isJoined ? `${last.body} ${text}` : longerOf(last.body, text)));
  }
  const isKnown = last.lines.some((line) => compactSpoken(bodyOf(line)) === compactSpoken(text));
  return ended(isKnown ? prose.trim() : last.followed(stamped(seconds, text)));
}

/** Adds a phrase. If it is a new version of the last line from the last few seconds, it replaces that line. */
export function appendStreamLiveLine(prose: string, phrase: string, seconds: number): string {
  const text = phrase.trim();
  const last = lastLineOf(prose);
  if (!text || text === last.body) return prose;
  if (last.body && Math.abs(seconds - last.seconds) <= REPLACED_WITHIN_SECONDS && spokenOverlap(last.body, text)) {
    return last.replaced(text, Math.max(seconds, last.seconds));
  }
  return proseAlreadyContains(prose, text) ? prose : last.followed(stamped(seconds, text));
}

/** Adds the open phrase unchanged, on a line of its own. */
export function formatStreamLiveTranscript(prose: string, partial: string, offsetMs: number): string {
  const text = partial.trim();
  const last = lastLineOf(prose);
  return ended(
    text && text !== last.body ? last.followed(stamped(secondsAt(offsetMs), text)) : nonEmptyLines(prose).join('\n'),
  );
}

/**
 * The same, for engines that report their open words as a tail.
 * @public @alias
 */
export const appendStreamVerbatimTail = formatStreamLiveTranscript;
