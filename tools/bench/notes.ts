/*
 * Builds a made-up meeting of at least 20,000 words and measures how long the program needs to
 * turn it into notes when the model costs next to nothing. The transcript and the model's answers
 * both come from createSpeech, which starts from the same seed at each call, so that runs can be
 * compared. measureNotes makes the transcript once and passes it to every run, with a new model
 * for each.
 */
import { collapseLoopedSpeech } from '../../speech/looped-speech';
import { type LightRunner, summariseLight } from '../../summarise/lite-local-summariser';
import { type Extent, type Figure, longestBlockMs, median, timed } from './measure';

const WORDS_IN_TWO_HOURS = 20_000;
const PEOPLE = ['Dana Reyes', 'Omar Haddad', 'Priya Shah', 'Tom Berg'];
const TASKS = ['send', 'review', 'prepare', 'call', 'update', 'book', 'draft', 'check'];
const THINGS = ['budget report', 'contract', 'launch plan', 'design', 'sales figures', 'release notes', 'price table'];
const DAYS = ['Monday', 'Tuesday', 'Thursday', 'Friday', 'the 20th', 'tomorrow', 'next week'];
const SMALL_WORDS = 'we think that the plan about market number people really good team project detail'.split(' ');
const SYLLABLES = ['ba', 'ko', 'ri', 'ten', 'lu', 'mar', 'so', 'vi', 'den', 'pa'];

/** Creates random speech from a fixed seed, so that the meeting is the same each time. */
function createSpeech() {
  let state = 1;
  const random = (below: number) => {
    // The product stays below 2 ** 53, so it is exact, and state stays between 1 and 2,147,483,646
    // without reaching 0, where it would stick. Dividing by the modulus therefore gives less than
    // 1, and random(4) gives 0 to 3.
    state = (state * 48_271) % 2_147_483_647;
    return Math.floor((state / 2_147_483_647) * below);
  };
  const pick = (texts: readonly string[]) => texts[random(texts.length)] ?? '';
  const rareWord = () => pick(SYLLABLES) + pick(SYLLABLES) + pick(SYLLABLES);
  const task = () => `${pick(TASKS)} the ${pick(THINGS)} for ${rareWord()}`;
  const sentence = () =>
    `${Array.from({ length: 6 + random(14) }, () => (random(9) ? pick(SMALL_WORDS) : rareWord())).join(' ')}.`;
  return { random, pick, rareWord, task, sentence };
}

function twoHoursOfSpeech(): string {
  const { random, pick, task, sentence } = createSpeech();
  const lines: string[] = [];
  for (let words = 0, second = 0; words < WORDS_IN_TWO_HOURS; second += 9) {
    // random(4) is 0 in about a quarter of the lines, and only these contain a promise.
    const promise = random(4) ? [] : [`${pick(PEOPLE).split(' ')[0]} will ${task()} by ${pick(DAYS)}.`];
    // Minutes aren't turned into hours: second 3609 becomes 60:09.
    const time = `${Math.floor(second / 60)}:${String(second % 60).padStart(2, '0')}`;
    const line = `[${time}] ${pick(PEOPLE)}: ${[sentence(), sentence(), ...promise].join(' ')}`;
    lines.push(line);
    words += line.split(' ').length;
  }
  return lines.join('\n');
}

/** A model that answers at once and at length, so that only the program's own work is measured. */
function talkativeModel(): LightRunner {
  const { random, pick, rareWord, task } = createSpeech();
  return async ([system]) => {
    // Lets the event loop turn before each answer. Without this, the awaits would continue as
    // microtasks, and the work between several answers could count as a single block.
    await new Promise(setImmediate);
    if (system?.content.includes('TITLE:'))
      return 'TITLE: Launch plans\nTLDR: The team shares out its work.\nTAG: launch';
    return Array.from({ length: 4 }, () => [
      `ACTION: ${pick(PEOPLE)} | ${task()} | 2026-01-1${random(9)}`,
      `DECISION: The ${pick(THINGS)} moves to ${rareWord()}`,
      `POINT: The ${pick(THINGS)} interests ${rareWord()}`,
      `QUESTION: Who pays for ${rareWord()}?`,
    ])
      .flat()
      .join('\n');
  };
}

export async function measureNotes({ brief }: Extent): Promise<Figure[]> {
  const transcript = twoHoursOfSpeech();
  const meta = { startedAt: new Date(2026, 0, 7, 9), attendees: PEOPLE, ownerName: PEOPLE[0] };
  const summarise = () => summariseLight({ transcript, meta, runner: talkativeModel() }, { collapseLoopedSpeech });
  const log = console.info;
  // Silences the whole process until the finally block, so that printing doesn't count as work.
  console.info = () => {};
  try {
    // Kept apart from the medians, since the engine hasn't optimised the code yet.
    const first = await longestBlockMs(summarise);
    const [blocks, times]: [number[], number[]] = [[], []];
    for (let round = 0; round < (brief ? 5 : 15); round += 1) {
      blocks.push(await longestBlockMs(summarise));
      times.push(await timed(summarise));
    }
    return [
      { name: 'Notes of a two-hour meeting, without the model', ours: median(times), unit: 'ms' },
      { name: '  longest block of the event loop', ours: median(blocks), unit: 'ms', aim: '< 50' },
      { name: '  longest block in the first run', ours: first, unit: 'ms', aim: '< 50' },
    ];
  } finally {
    console.info = log;
  }
}
