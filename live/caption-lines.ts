/**
 * Live captions as lines that begin with their time: "[0:07] We will ship it." Settled text only grows at its end.
 * After it, at most one more line shows the phrase that is still being heard.
 */

import { formatClock } from '../core/format-clock';
import { compactSpoken, spokenOverlap } from '../speech/spoken-text';
import { isContinuationFragment, isUnfinishedLine, mergeSpokenLine } from './caption-phrases';
import { bodyOf, createSpokenLines, readSpokenLine, type SpokenLine, type SpokenLines, stampOf } from './spoken-lines';

type Lines = readonly string[];

const TIME = /^\[(\d+):(\d\d)\]/;
/** A phrase that begins later than this after the last line is a new phrase, however similar they are. */
const REFINED_WITHIN_SECONDS = 12;
const SAME_LINE_SHARE = 0.9;

export const formatLiveStamp = (seconds: number) =>
  `[${formatClock(Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) * 1000 : 0)}]`;

export const stamped = (seconds: number, body: string) => `${formatLiveStamp(seconds)} ${body}`;

export const nonEmptyLines = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

export const lastSpokenBody = (text: string) => bodyOf(nonEmptyLines(text).at(-1) ?? '');

function secondsOf(line: string): number {
  const [, minutes = 0, seconds = 0] = TIME.exec(line) ?? [];
  return 60 * Number(minutes) + Number(seconds);
}

function spokenLines(lines: Lines): SpokenLines {
  const spoken = createSpokenLines();
  for (const line of lines) spoken.add(readSpokenLine(line));
  return spoken;
}

export const proseAlreadyContains = (prose: string, fragment: string) =>
  spokenLines(nonEmptyLines(prose)).alreadySay(fragment);

/** Returns the last line of settled text, and functions that replace it or add a line after it. */
export function lastLineOf(prose: string) {
  const lines = nonEmptyLines(prose);
  const last = lines.at(-1) ?? '';
  return {
    lines,
    last,
    body: bodyOf(last),
    seconds: secondsOf(last),
    replaced: (body: string, seconds = secondsOf(last)) =>
      [...lines.slice(0, -1), stamped(seconds, body.replace(/\s+/g, ' '))].join('\n'),
    followed: (line: string) => [...lines, line].join('\n'),
  };
}

/** Adds a phrase to the settled lines. It may also replace or continue the last line. */
export function appendStreamVerbatimLine(prose: string, phrase: string, seconds: number): string {
  const { lines, body, seconds: lastSeconds, replaced } = lastLineOf(prose);
  const decision = mergeSpokenLine(body, phrase);
  if (decision.kind === 'replace') return replaced(phrase.trim(), lastSeconds);
  return spokenLines(lines).alreadySay(phrase) ? prose : appendTimedFinal(prose, phrase, seconds);
}

/** The same, but also adds a phrase that an earlier line contains. A replaced line gets the time of the phrase. */
export function appendTimedFinal(prose: string, phrase: string, seconds: number): string {
  const text = phrase.trim();
  const { last, body, seconds: lastSeconds, replaced, followed } = lastLineOf(prose);
  const decision = mergeSpokenLine(body, text);
  if (decision.kind === 'skip') return prose;
  if (decision.kind === 'replace') return replaced(text, seconds);
  if (body && isContinuationFragment(body, text, Math.max(0, seconds - lastSeconds)))
    return replaced(`${body} ${text}`);
  const line = stamped(seconds, text);
  return line === last ? prose : followed(line);
}

// --- What is shown ------------------------------------------------------------------------------------------------------

/**
 * Adds new words to the settled lines: on a line of their own, or as the rest of a sentence that the last line has
 * begun. The choice doesn't depend on the words, because they may still change, and must not jump to another line when
 * they do.
 */
export function withNewWords(lines: Lines, words: string, startMs: number): Lines {
  if (!words) return lines;
  const seconds = Math.max(0, Math.round(startMs / 1000));
  const last = lines.at(-1);
  return last && isUnfinishedLine(bodyOf(last), seconds - secondsOf(last))
    ? [...lines.slice(0, -1), `${last} ${words}`]
    : [...lines, stamped(seconds, words)];
}

/**
 * The same for an engine that repeats itself. A phrase that repeats settled text is left out, and a fuller version of
 * the last line replaces it.
 */
function withOpenPhrase(lines: Lines, spoken: SpokenLines, openPhrase: string, offsetMs: number): Lines {
  const phrase = openPhrase.trim();
  if (!phrase) return lines;
  const seconds = Math.max(0, Math.round(offsetMs / 1000));
  const last = lines.at(-1);
  if (!last) return [stamped(seconds, phrase)];

  const [lastBody, lastSeconds] = [bodyOf(last), secondsOf(last)];
  const [old, fresh] = [compactSpoken(lastBody), compactSpoken(phrase)];
  if (phrase === lastBody || fresh === old || spoken.alreadySay(phrase)) return lines;
  if (seconds - lastSeconds <= REFINED_WITHIN_SECONDS && spokenOverlap(lastBody, phrase)) {
    // The next sentence often begins with the same word as the last line. It must not replace that line.
    if (fresh.length < old.length) return lines;
    return [...lines.slice(0, -1), stamped(Math.max(seconds, lastSeconds), phrase)];
  }
  return [...lines, stamped(seconds, phrase)];
}

/** Counts how many lines are the same before the first difference. */
export function commonPrefixLength(a: Lines, b: Lines): number {
  let count = 0;
  while (count < a.length && a[count] === b[count]) count += 1;
  return count;
}

/**
 * Returns a function that adds the open phrase to the settled lines. It remembers the lines of the previous call, and
 * only reads the new ones.
 */
export function createLiveDisplay() {
  const spoken = createSpokenLines();
  let read: Lines = [];
  return (lines: Lines, openPhrase: string, offsetMs: number): Lines => {
    const same = commonPrefixLength(read, lines);
    while (spoken.count() > same) spoken.removeLast();
    for (const line of lines.slice(same)) spoken.add(readSpokenLine(line));
    read = [...lines];
    return withOpenPhrase(read, spoken, openPhrase, offsetMs);
  };
}

/**
 * Returns a function that removes lines that repeat earlier ones. Each call continues at the first line that has
 * changed, because this runs for every caption, for hours, in the process that writes the recording.
 */
export function createLineDeduper(): (lines: Lines) => Lines {
  const kept = createSpokenLines();
  let read: Lines = [];
  /** For each line read so far: how many lines were kept, and the last of them, which a later line may replace. */
  let after: { count: number; last?: SpokenLine }[] = [];

  function goBackTo(count: number) {
    after = after.slice(0, count);
    const { count: keptCount, last } = after.at(-1) ?? { count: 0 };
    // Also removes the last line that was kept then, because a later one may have replaced it.
    while (kept.count() > Math.max(0, keptCount - 1)) kept.removeLast();
    if (last) kept.add(last);
  }

  function take(line: SpokenLine) {
    const last = kept.last();
    if (!line.compact || kept.include(line.plain) || line.compact === last?.compact) return;
    if (!last || !isSameLine(last, line)) return kept.add(line);
    if (line.compact.length <= last.compact.length) return;
    kept.removeLast();
    kept.add({ ...line, line: `${stampOf(last.line) || formatLiveStamp(0)} ${bodyOf(line.line)}` });
  }

  return (lines) => {
    const same = commonPrefixLength(read, lines);
    if (same < after.length) goBackTo(same);
    for (const line of lines.slice(same)) {
      take(readSpokenLine(line));
      after.push({ count: kept.count(), last: kept.last() });
    }
    read = lines;
    return kept.lines();
  };
}

function isSameLine(last: SpokenLine, next: SpokenLine): boolean {
  const [shorter, longer] = [last.compact.length, next.compact.length].sort((a, b) => a - b) as [number, number];
  return shorter >= SAME_LINE_SHARE * longer && spokenOverlap(last.plain, next.plain);
}

/** Keeps the lines that were already shown if the next result has fewer. Only the last line may change or disappear. */
export function stabilizeLiveDisplayPublish(published: Lines, next: Lines, dedupe = createLineDeduper()): Lines {
  const last = next.at(-1) ?? published.at(-1);
  return dedupe(next.length < published.length && last ? [...published.slice(0, -1), last] : next);
}
