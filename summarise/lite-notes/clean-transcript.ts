/** Makes a stored transcript short and plain for the small model, and reads the lines that come of it. */

import { setImmediate as nextTurn } from 'node:timers/promises';
import { inSlices } from '../../core/in-slices';
import { NAME_PARTICLE } from '../../core/person-names';
import { distinctNames, oncePerMeta } from '../summary-meta';
import { normalisedWords } from '../text-similarity';
import { peopleList } from './meeting-people';

const STAMP = /^\[[^\]]+\]\s*/;
/** "Dana Reyes: ", "Jan van der Meer: ". "Speaker 2: " stays in the text, as a number is no name. */
const SPEAKER_LABEL = new RegExp(
  String.raw`^(\p{Lu}[\p{L}'’-]+(?:\s+(?:(?:${NAME_PARTICLE})\s+)*\p{Lu}[\p{L}'’-]+){0,2}):\s+`,
  'u',
);

const withoutLabel = (text: string) => text.replace(SPEAKER_LABEL, '');

type Line = { stamp: string; speaker: string; text: string };

function readLine(line: string): Line {
  const said = line.trim().replace(STAMP, '');
  return {
    stamp: line.trim().match(STAMP)?.[0].trim() ?? '',
    speaker: said.match(SPEAKER_LABEL)?.[1] ?? '',
    text: withoutLabel(said).trim(),
  };
}

export const spokenLines = oncePerMeta(({ transcript = '' }) => transcript.split(/\r?\n/).map(readLine));

/** Who speaks under a name, each once. */
export const speakersOf = oncePerMeta((meta) => distinctNames(spokenLines(meta).map(({ speaker }) => speaker)));

/** Who was invited and who speaks, by whole and by first name, in lower case. */
export const participantNames = oncePerMeta((meta): ReadonlySet<string> => {
  const names = [...peopleList(meta), ...speakersOf(meta)];
  return new Set(names.flatMap((name) => [name, name.split(/\s+/)[0] ?? '']).map((name) => name.toLowerCase()));
});

/** "Dana: " is a speaker, "Budget: " a topic. */
const startsWithSpeaker = (text: string, names: ReadonlySet<string>) =>
  names.has(text.match(SPEAKER_LABEL)?.[1]?.toLowerCase() ?? '');

export const withoutSpeaker = (text: string, names: ReadonlySet<string>) =>
  startsWithSpeaker(text, names) ? withoutLabel(text) : text;

/** A longer sentence is hardly said twice; a second "Yes." answers another question. */
const LEAST_REPEATED_WORDS = 4;

/**
 * Drops what the recogniser has written twice and joins what one person says in a row. `collapseLoopedSpeech` takes out
 * the loops that only show then.
 */
export async function preCleanTranscript(
  transcript: string,
  collapseLoopedSpeech: (text: string) => string | Promise<string>,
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
  return (await collapseLoopedSpeech(text)) || text;
}
