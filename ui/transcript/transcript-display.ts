import { SPEAKER_LABEL } from '../../speech/transcript-labels';
import { highlightableNames } from '../people/participant-names';

/** A paragraph of a capture's transcript with its place in the recording. */
export type TranscriptParagraph = {
  start: string | null;
  startSec: number;
  endSec: number;
  speaker: string | null;
  text: string;
};
/** The same for a plain list; the id stays unique when a paragraph repeats. */
export type TranscriptBlock = { id: string; time: string; speaker: string; text: string };
/** A line or paragraph of a meeting's transcript, the stamp with its brackets. */
export type TranscriptDisplayLine = { stamp: string; speaker: string; body: string; raw: string };

// --- Transcripts of captures ----------------------------------------------------------------------------------------

const STAMPED = /^\[(\d+:\d\d)(?:[–-](\d+:\d\d))?\]\s*(?:([^:\r\n]+):\s+)?([\s\S]*)$/;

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
  return paragraphsOf(transcript).map((piece) => {
    const [found, start = '', end = start, speaker = '', text = ''] = piece.match(STAMPED) ?? [];
    if (found === undefined) return { start: null, startSec: 0, endSec: 0, speaker: null, text: piece };
    const [startSec, endSec] = [parseClockSeconds(start), parseClockSeconds(end)];
    return { start, startSec, endSec, speaker: speaker.trim() || null, text };
  });
}

/** Stamps are rounded to whole seconds: the words may begin half a second before. */
const BEFORE_STAMP_S = 0.5;
/** The next words may begin a little after the end of the last ones. */
const AFTER_END_S = 0.4;

/** Where to begin for a paragraph to be heard whole. */
export const paragraphBegins = ({ startSec }: TranscriptParagraph) => Math.max(0, startSec - BEFORE_STAMP_S);

/**
 * The places of the paragraphs that are heard at that moment: the last to begin, also when others begin in the same
 * second. One that doesn't tell its end goes on until the next one begins.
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

const TIME = String.raw`\d+(?::\d\d){1,2}`;
const PLAIN_STAMP = new RegExp(String.raw`^\s*\[${TIME}\]`, 'm');
const LINE = new RegExp(String.raw`^(\[${TIME}(?:[–-]${TIME})?\])\s*(?:${SPEAKER_LABEL})?([\s\S]*)$`, 'u');
const PARAGRAPH = new RegExp(String.raw`^(\[[^\]\r\n]*\])?[ \t]*${SPEAKER_LABEL}([\s\S]*)$`, 'u');

/** Reads line by line when lines carry stamps of their own, else by paragraphs. */
export function parseTranscriptForDisplay(transcript: string): TranscriptDisplayLine[] {
  const whole = transcript.trim();
  const byLine = PLAIN_STAMP.test(whole);
  return whole
    .split(byLine ? /\r?\n/ : /\n{2,}/)
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((raw) => {
      const [found, stamp = '', speaker = '', body = ''] = raw.match(byLine ? LINE : PARAGRAPH) ?? [];
      if (found === undefined) return { stamp: '', speaker: '', body: raw, raw };
      return { stamp, speaker: speaker.trim(), body: byLine ? body.trim() : body, raw };
    });
}

// --- Who speaks -----------------------------------------------------------------------------------------------------

/** The names to mark in a meeting's texts. */
export function collectSpeakerNames(
  attendees: readonly string[],
  selfName: string,
  directory: readonly { name?: string }[],
): string[] {
  const listed = directory.flatMap(({ name }) => (name ? [name] : []));
  return highlightableNames([selfName.trim(), ...attendees, ...listed].filter(Boolean));
}
