/** Makes a stored transcript short and plain for the small model, and reads the lines that come of it. */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { inSlices } from '../../core/in-slices';
import { normalisedWords } from '../text-similarity';

const STAMP = /^\[[^\]]+\]\s*/;
/** "Dana Reyes: ". "Speaker 2: " stays in the text, as a number is no name. */
const SPEAKER_LABEL = /^(\p{Lu}[\p{L}'’-]+(?:\s+\p{Lu}[\p{L}'’-]+){0,2}):\s+/u;

export const startsWithSpeaker = (text: string) => SPEAKER_LABEL.test(text);
export const withoutSpeaker = (text: string) => text.replace(SPEAKER_LABEL, '');

type Line = { stamp: string; speaker: string; text: string };

function readLine(line: string): Line {
  const said = line.trim().replace(STAMP, '');
  return {
    stamp: line.trim().match(STAMP)?.[0].trim() ?? '',
    speaker: said.match(SPEAKER_LABEL)?.[1] ?? '',
    text: withoutSpeaker(said).trim(),
  };
}

export const spokenLines = (transcript: string) => transcript.split(/\r?\n/).map(readLine);

/** A longer sentence is hardly said twice; a second "Yes." answers another question. */
const LEAST_REPEATED_WORDS = 4;

/**
 * Drops what the recogniser has written twice and joins what one person says in a row. `collapseLoopedSpeech` takes out
 * the loops that only show then.
 */
export async function preCleanTranscript(
  transcript: string,
  collapseLoopedSpeech: (text: string) => string,
): Promise<string> {
  const rows: Line[] = [];
  const heard = new Set<string>();
  let previous = '';
  await inSlices(transcript.split(/\r?\n/), (row) => {
    const line = readLine(row);
    const words = normalisedWords(line.text);
    const key = words.join(' ');
    if (!key) return;
    const isRepeated = key === previous || (words.length >= LEAST_REPEATED_WORDS && heard.has(key));
    previous = key;
    heard.add(key);
    if (isRepeated) return;
    const last = rows.at(-1);
    if (last?.speaker && last.speaker === line.speaker) last.text += ` ${line.text}`;
    else rows.push(line);
  });
  const text = rows
    .map(({ stamp, speaker, text }) => [stamp, speaker && `${speaker}:`, text].filter(Boolean).join(' '))
    .join('\n');
  await nextTurn();
  return collapseLoopedSpeech(text) || text;
}
