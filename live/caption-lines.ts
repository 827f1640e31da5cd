/**
 * Live captions as lines with the time at which they begin: "[0:07] We will ship it." What is settled only grows at its
 * end; after it at most one line is shown for the phrase that is still being heard.
 */

import { formatClock } from '../core/format-clock';
import { compactSpoken, spokenOverlap } from '../speech/spoken-text';
import { isContinuationFragment, isUnfinishedLine, mergeSpokenLine } from './caption-phrases';
import { bodyOf, createSpokenLines, readSpokenLine, type SpokenLine, type SpokenLines, stampOf } from './spoken-lines';

type Lines = readonly string[];

const TIME = /^\[(\d+):(\d\d)\]/;
/** A phrase that begins longer after the last line is another one, however alike they are. */
const REFINED_WITHIN_SECONDS = 12;
const SAME_LINE_SHARE = 0.9;

export const formatLiveStamp = (seconds: number) =>
  `[${formatClock(Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) * 1000 : 0)}]`;

export const stamped = (seconds: number, body: string) => `${formatLiveStamp(seconds)} ${body}`;

export const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

export const lastSpokenBody = (text: string) => bodyOf(linesOf(text).at(-1) ?? '');

function secondsOf(line: string): number {
  const [, minutes = 0, seconds = 0] = TIME.exec(line) ?? [];
  return 60 * Number(minutes) + Number(seconds);
}

function spokenLines(lines: Lines): SpokenLines {
  const spoken = createSpokenLines();
  for (const line of lines) spoken.add(readSpokenLine(line));
  return spoken;
}

export const proseAlreadyContains = (prose: string, fragment: string) => spokenLines(linesOf(prose)).hold(fragment);

/** The last line of settled text, and the text with another one in its place or after it. */
export function endOf(prose: string) {
  const lines = linesOf(prose);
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

/** The settled lines with one more phrase, which may also refine or continue the last one. */
export function appendStreamVerbatimLine(prose: string, phrase: string, seconds: number): string {
  const { lines, body, seconds: lastSeconds, replaced } = endOf(prose);
  const decision = mergeSpokenLine(body, phrase);
  if (decision.kind === 'replace') return replaced(phrase.trim(), lastSeconds);
  return spokenLines(lines).hold(phrase) ? prose : appendTimedFinal(prose, phrase, seconds);
}

/** The same for phrases that may have been said before. A refined line has the time of its last refinement. */
export function appendTimedFinal(prose: string, phrase: string, seconds: number): string {
  const text = phrase.trim();
  const { last, body, seconds: lastSeconds, replaced, followed } = endOf(prose);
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
 * The settled lines, and new words after them: in a line of their own, or as the rest of a sentence that the last line has
 * begun. Which of both does not depend on the words: they can still change, and must not move to another line for it.
 */
export function withNewWords(lines: Lines, words: string, startMs: number): Lines {
  if (!words) return lines;
  const seconds = Math.max(0, Math.round(startMs / 1000));
  const last = lines.at(-1);
  return last && isUnfinishedLine(bodyOf(last), seconds - secondsOf(last))
    ? [...lines.slice(0, -1), `${last} ${words}`]
    : [...lines, stamped(seconds, words)];
}

/** The same for an engine that repeats itself: the phrase is left out, or refines the last line, where it does so. */
function withOpenPhrase(lines: Lines, spoken: SpokenLines, openPhrase: string, offsetMs: number): Lines {
  const phrase = openPhrase.trim();
  if (!phrase) return lines;
  const seconds = Math.max(0, Math.round(offsetMs / 1000));
  const last = lines.at(-1);
  if (!last) return [stamped(seconds, phrase)];

  const [lastBody, lastSeconds] = [bodyOf(last), secondsOf(last)];
  const [old, fresh] = [compactSpoken(lastBody), compactSpoken(phrase)];
  if (phrase === lastBody || fresh === old || spoken.hold(phrase)) return lines;
  if (seconds - lastSeconds <= REFINED_WITHIN_SECONDS && spokenOverlap(lastBody, phrase)) {
    // Many sentences begin with the same word as the one before, whose line must not jump for it.
    if (fresh.length < old.length) return lines;
    return [...lines.slice(0, -1), stamped(Math.max(seconds, lastSeconds), phrase)];
  }
  return [...lines, stamped(seconds, phrase)];
}

/** How many lines are the same before the first one that is not. */
export function sameAtStart(a: Lines, b: Lines): number {
  let count = 0;
  while (count < a.length && a[count] === b[count]) count += 1;
  return count;
}

/** Adds the phrase that is being heard to the settled lines, of which it reads only those that are new. */
export function createLiveDisplay() {
  const spoken = createSpokenLines();
  let read: Lines = [];
  return (lines: Lines, openPhrase: string, offsetMs: number): Lines => {
    const same = sameAtStart(read, lines);
    while (spoken.count() > same) spoken.removeLast();
    for (const line of lines.slice(same)) spoken.add(readSpokenLine(line));
    read = [...lines];
    return withOpenPhrase(read, spoken, openPhrase, offsetMs);
  };
}

/**
 * Leaves out the lines that say again what the lines before them have said. It goes on from the first one that has
 * changed: this runs with every caption, for hours, in the process that writes the recording.
 */
export function createLineDeduper(): (lines: Lines) => Lines {
  const kept = createSpokenLines();
  let read: Lines = [];
  /** What was kept after each line that was read: how many lines, and the last of them, which a later one may refine. */
  let after: { count: number; last?: SpokenLine }[] = [];

  function goBackTo(count: number) {
    after = after.slice(0, count);
    const { count: keptCount, last } = after.at(-1) ?? { count: 0 };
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
    const same = sameAtStart(read, lines);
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

/** Lines that were shown stay when a hearing brings fewer of them; only the last one may change or go. */
export function stabilizeLiveDisplayPublish(published: Lines, next: Lines, dedupe = createLineDeduper()): Lines {
  const last = next.at(-1) ?? published.at(-1);
  return dedupe(next.length < published.length && last ? [...published.slice(0, -1), last] : next);
}
