/** Reads the lines of a transcript: "[1:05] Dana Levi: We ship." consists of a time, a speaker and a text. */

import { isWrittenAsName, nameKey, withoutRemarks } from './person-names';

export type ReadLine = {
  /** "1:05", "1:00:05" or "0:05–0:12"; empty if the line has no time. */
  stamp: string;
  speaker: string;
  text: string;
};

const CLOCK = String.raw`\d+(?::\d\d){1,2}`;
const STAMP = new RegExp(String.raw`^\s*\[(${CLOCK}(?:[–-]${CLOCK})?)\]\s*`);
const OPENING = /^([^:\r\n]{1,80}):\s+/;
const LISTED = /^\s*participants:(.*)/i;

/** Returns the people in a line such as "Participants: Dana, Omar", which can be the first of a transcript. */
export const participantsLine = (line: string): string[] =>
  (line.match(LISTED)?.[1] ?? '')
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

/** Names such as "mum" and "my brother". Sentences begin with a capital letter. */
const IN_SMALL_LETTERS = /^\p{Ll}\S*(?: \S+){0,2}$/u;

/** Whether the text before a colon is a name. It isn't in "Here is the thing: we need more people". */
const isName = (opening: string) => isWrittenAsName(withoutRemarks(opening)) || IN_SMALL_LETTERS.test(opening);

/** Names that users give to voices, such as "Support agent" and "Ann & Bob". */
const FEW_WORDS = /^\S+(?: \S+){0,3}$/;

function partsOf(line: string) {
  const [before = '', stamp = ''] = line.match(STAMP) ?? [];
  // The list of participants isn't something that was said.
  const said = LISTED.test(line) ? '' : line.slice(before.length).trim();
  const [label = '', opening = ''] = said.match(OPENING) ?? [];
  return { stamp, opening: opening.trim(), said, text: said.slice(label.length) };
}

/**
 * Reads the lines or paragraphs of a transcript. A speaker can also have an unusual name, such as "Mum and Dad". It is
 * recognised if it is listed as a participant or in `people`, if several lines begin with it, or if every line with a
 * time has a speaker.
 */
export function readLines(lines: readonly string[], people: readonly string[] = []): ReadLine[] {
  const names = new Set([...people, ...lines.flatMap(participantsLine)].map(nameKey));
  const seen = new Set<string>();
  const read = lines.map(partsOf);
  for (const { opening } of read) {
    const key = nameKey(opening);
    if (seen.has(key)) names.add(key);
    seen.add(key);
  }
  const timed = read.filter(({ stamp }) => stamp);
  const areAllNamed =
    timed.every(({ opening }) => FEW_WORDS.test(opening)) && timed.some(({ opening }) => isName(opening));
  return read.map(({ stamp, opening, said, text }) =>
    isName(opening) || names.has(nameKey(opening)) || (stamp && areAllNamed)
      ? { stamp, speaker: opening, text }
      : { stamp, speaker: '', text: said },
  );
}

/** Reads a single line. `readLines` recognises more speakers, because it knows the other lines. */
export const readLine = (line: string): ReadLine => readLines([line])[0] ?? { stamp: '', speaker: '', text: '' };

/** Returns the beginning of a line, "[1:05] Dana Levi:", without the parts that are unknown. */
export const formatLinePrefix = ({ stamp, speaker }: Pick<ReadLine, 'stamp' | 'speaker'>) =>
  [stamp && `[${stamp}]`, speaker && `${speaker}:`].filter(Boolean).join(' ');
