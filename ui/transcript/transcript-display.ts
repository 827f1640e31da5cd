import { type ReadLine, readLines } from '../../core/transcript-line';
import { highlightableNames } from '../people/participant-names';

/** A paragraph of a capture's transcript, with its position in the recording. */
export type TranscriptParagraph = {
  start: string | null;
  startSec: number;
  endSec: number;
  speaker: string | null;
  text: string;
};
/** A paragraph for a plain list. The id is unique, even if a paragraph repeats. */
export type TranscriptBlock = { id: string; time: string; speaker: string; text: string };

// --- Transcripts of captures ----------------------------------------------------------------------------------------

/** Matches "0:05" and "0:05–0:12". */
const SPAN = /^(\d+:\d\d)(?:[–-](\d+:\d\d))?$/;

const paragraphsOf = (transcript: string) =>
  transcript
    .split(/\n\s*\n/)
    .map((piece) => piece.trim())
    .filter(Boolean);

function parseClockSeconds(clock: string): number {
  const [found, minutes, seconds] = clock.match(/^(\d+):(\d\d)$/) ?? [];
  return found ? Number(minutes) * 60 + Number(seconds) : 0;
}

export function parseTranscriptParagraphs(transcript: string): TranscriptParagraph[] {
  const pieces = paragraphsOf(transcript);
  return readLines(pieces).map(({ stamp, speaker, text }, i) => {
    const [found, start = '', end = start] = stamp.match(SPAN) ?? [];
    if (!found) return { start: null, startSec: 0, endSec: 0, speaker: null, text: pieces[i] ?? '' };
    const [startSec, endSec] = [parseClockSeconds(start), parseClockSeconds(end)];
    return { start, startSec, endSec, speaker: speaker || null, text };
  });
}

/** Times are rounded to whole seconds, so the words may begin half a second earlier. */
const BEFORE_STAMP_S = 0.5;
/** A paragraph counts as heard a little beyond its end, because the next words may begin later. */
const AFTER_END_S = 0.4;

/** Returns the time from which the whole paragraph can be heard. */
export const paragraphBegins = ({ startSec }: TranscriptParagraph) => Math.max(0, startSec - BEFORE_STAMP_S);

/**
 * Returns the indexes of the paragraphs that are heard at this moment: the last one to begin, and others that begin in
 * the same second. A paragraph without an end lasts until the next one begins.
 */
export function paragraphsHeardAt(paragraphs: readonly TranscriptParagraph[], seconds: number): number[] {
  let latest = -1;
  for (const paragraph of paragraphs) {
    if (paragraph.start !== null && paragraphBegins(paragraph) <= seconds)
      latest = Math.max(latest, paragraph.startSec);
  }
  return paragraphs.flatMap(({ start, startSec, endSec }, i) => {
    const isOver = endSec > startSec && seconds > endSec + AFTER_END_S;
    return start !== null && startSec === latest && !isOver ? [i] : [];
  });
}

export function parseTranscriptBlocks(transcript: string): TranscriptBlock[] {
  const repeats = new Map<string, number>();
  return parseTranscriptParagraphs(transcript).map((paragraph) => {
    const [time, speaker, text] = [paragraph.start ?? '', paragraph.speaker ?? '', paragraph.text.trim()];
    const key = [time, speaker, text].join(':');
    const count = (repeats.get(key) ?? 0) + 1;
    repeats.set(key, count);
    return { id: `${key}:${count}`, time, speaker, text };
  });
}

// --- Transcripts of meetings ----------------------------------------------------------------------------------------

const STAMPED_LINE = /^\s*\[\d+(?::\d\d){1,2}\]/m;

/**
 * Splits the transcript into lines if lines have their own times, and otherwise into paragraphs. A line without a time,
 * or a paragraph without a name, stays as it is.
 */
export function parseTranscriptForDisplay(transcript: string): ReadLine[] {
  const whole = transcript.trim();
  const byLine = STAMPED_LINE.test(whole);
  const pieces = whole
    .split(byLine ? /\r?\n/ : /\n{2,}/)
    .map((piece) => piece.trim())
    .filter(Boolean);
  return readLines(pieces).map((line, i) =>
    (byLine ? line.stamp : line.speaker) ? line : { stamp: '', speaker: '', text: pieces[i] ?? '' },
  );
}

// --- Speakers -------------------------------------------------------------------------------------------------------

/** Returns the names to mark in a meeting's texts. */
export function collectSpeakerNames(
  attendees: readonly string[],
  selfName: string,
  directory: readonly { name?: string }[],
): string[] {
  const listed = directory.flatMap(({ name }) => (name ? [name] : []));
  return highlightableNames([selfName.trim(), ...attendees, ...listed].filter(Boolean));
}
