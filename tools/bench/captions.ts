import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createCaptionCore } from '../../live/caption-core';
import { createLive } from '../../live/live';
import type { LiveCapture } from '../../live/live-capture';
import { streamTiming } from '../../live/stream-timing';
import type { PlatformWindow } from '../../platform';
import { createModelMemory } from '../../speech/model-memory';
import { BYTES_PER_SAMPLE, SAMPLE_RATE } from '../../speech/pcm';
import type { Speech } from '../../speech/speech';
import { createPriority } from '../../speech/speech-priority';
import { startSpeakers } from '../../tests/desktop';
import { makeMedia, type SpokenLine } from '../../tests/media';
import { speechToolsIn } from '../../tests/speech-tools';
import { type Extent, type Figure, median, timed } from './measure';
import { openProgram } from './running-program';

const BYTES_PER_MS = (SAMPLE_RATE * BYTES_PER_SAMPLE) / 1000;
const LOUD = 300;

/** Each measured sentence begins with one of these greetings, which shows how soon the first words appear. */
const GREETINGS = ['Dana', 'Omar', 'Priya', 'Alice', 'Bob', 'Tom', 'Ann', 'Lee'].map((name) => `Hello ${name}`);
const NEWS = [
  ...['we will ship the beta on Friday.', 'the budget is approved.', 'please check the summary.'],
  ...['the deadline is in September.', 'we need more people in the office.', 'the contract is ready.'],
  ...['the release is late.', 'you should call the customer tomorrow.'],
];
/** Spoken between the measurements, to simulate a long meeting. It fits into one window of the speech server. */
const TALK: SpokenLine[] = [
  { text: 'The team will test the website today.' },
  { text: 'I want to talk about the price.', voice: 'rms' },
  { text: 'Marketing will send the slides.' },
  { text: 'The kitchen is closed.', voice: 'rms', pauseSeconds: 1 },
];

type Seen = { at: number; text: string };

const plain = (text: string) => text.toLowerCase().replace(/[^a-z]+/g, ' ');

/** Returns when speech begins and ends in a piece of audio, in milliseconds. */
function speechIn(pcm: Buffer): { from: number; to: number } {
  const isLoud = (at: number) => Math.abs(pcm.readInt16LE(at)) > LOUD;
  let [from, to] = [0, pcm.length - BYTES_PER_SAMPLE];
  while (from < to && !isLoud(from)) from += BYTES_PER_SAMPLE;
  while (to > from && !isLoud(to)) to -= BYTES_PER_SAMPLE;
  return { from: from / BYTES_PER_MS, to: to / BYTES_PER_MS };
}

/** Plays a file, and returns the time at which its first sound left the speakers. */
async function play(file: string, environment: Record<string, string>): Promise<number> {
  const options = { env: { ...process.env, ...environment } };
  const format = ['--format=s16le', `--rate=${SAMPLE_RATE}`, '--channels=1', '--latency-msec=10'];
  const ear = spawn('parec', ['-d', '@DEFAULT_MONITOR@', ...format], options);
  const heard = new Promise<number>((resolve) => {
    ear.stdout.on('data', (sound: Buffer) => {
      const { from, to } = speechIn(sound);
      if (from < to) resolve(Date.now() - (sound.length / BYTES_PER_MS - from));
    });
  });
  const player = spawn('paplay', [file], options);
  await once(player, 'exit');
  const at = await heard;
  ear.kill();
  return at;
}

/** Measures the time from a voice in the speakers to its words in the main window. */
async function measureWholeWay({ brief }: Extent): Promise<Figure[]> {
  const speakers = await startSpeakers();
  const running = await openProgram({ environment: speakers.environment });
  const { program, folder } = running;
  const wav = (name: string, spoken: SpokenLine[]) => makeMedia(join(folder, name), { picture: false, spoken });
  const pcmOf = (file: string) => readFileSync(file).subarray(44);

  async function sentenceSpoken(greeting: string, news: string) {
    const { to: greetedMs } = speechIn(pcmOf(wav('greeting.wav', [{ text: greeting, pauseSeconds: 0 }])));
    const file = wav('sentence.wav', [
      { text: greeting, pauseSeconds: 0 },
      { text: news, pauseSeconds: 1.5 },
    ]);
    const speech = speechIn(pcmOf(file));
    await program.evaluate('void (seen.length = 0)');
    const began = (await play(file, speakers.environment)) - speech.from;
    const shown = await program.evaluate<Seen[]>('seen');
    const after = (words: string, spokenMs: number) =>
      (shown.find(({ text }) => plain(text).includes(plain(words)))?.at ?? Number.NaN) - began - spokenMs;
    return { first: after(greeting, greetedMs), whole: after(`${greeting} ${news}`, speech.to) };
  }

  async function measureNow() {
    const sentences: Awaited<ReturnType<typeof sentenceSpoken>>[] = [];
    for (const [i, greeting] of GREETINGS.slice(0, brief ? 4 : undefined).entries()) {
      sentences.push(await sentenceSpoken(greeting, NEWS[i] ?? ''));
    }
    const of = (name: 'first' | 'whole') => median(sentences.map((said) => said[name]).filter((ms) => ms > 0));
    return { firstMs: of('first'), wholeMs: of('whole') };
  }

  /** Sends this many minutes of speech to the meeting, as fast as the speech server can process them. */
  async function meetFor(minutes: number) {
    const talk = pcmOf(wav('talk.wav', TALK));
    const [id = ''] = readdirSync(join(folder, 'data', 'staging')).map((name) => name.replace('meeting-', ''));
    await program.evaluate(
      `void Object.assign(window, { talk: Uint8Array.from(atob('${talk.toString('base64')}'), (c) => c.charCodeAt(0)) })`,
    );
    const rounds = Math.ceil((minutes * 60_000) / (talk.length / BYTES_PER_MS));
    await program.evaluate(`(async () => {
      for (let round = 0; round < ${rounds}; round += 1) {
        const before = changes;
        for (let at = 0; at < talk.length; at += 3200) murri.appendLiveStreamAudio('${id}', talk.slice(at, at + 3200), 0);
        for (let known = -1; changes === before || known !== changes; ) {
          known = changes;
          await new Promise((later) => setTimeout(later, 50));
        }
      }
    })()`);
  }

  try {
    await running.startMeeting();
    await program.evaluate(`(() => {
      Object.assign(window, { seen: [], changes: 0 });
      murri.onLiveTranscript(() => { changes += 1; });
      const look = () => seen.push({ at: Date.now(), text: [...document.querySelectorAll('.live-page')].at(-1)?.textContent ?? '' });
      new MutationObserver(() => requestAnimationFrame(look)).observe(document.body, { childList: true, characterData: true, subtree: true });
    })()`);
    const atFirst = await measureNow();
    await meetFor(brief ? 10 : 120);
    const later = await measureNow();
    const when = brief ? 'after 10 minutes' : 'in the third hour';
    return [
      { name: 'From spoken words to the first captions', ours: atFirst.firstMs, unit: 'ms', aim: '≤ 500 ms' },
      { name: `  ${when}`, ours: later.firstMs, unit: 'ms', aim: '≤ 500 ms' },
      { name: 'From the end of a sentence to its final captions', ours: atFirst.wholeMs, unit: 'ms', aim: '≤ 500 ms' },
      { name: `  ${when}`, ours: later.wholeMs, unit: 'ms', aim: '≤ 500 ms' },
    ];
  } finally {
    await running.close();
    await speakers.stop();
  }
}

/**
 * Measures the time that the main process needs for each change of the captions, once the speech server has answered.
 */
async function measureMainProcess(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-captions-'));
  const tools = speechToolsIn(join(folder, 'data'));
  const meeting: LiveCapture = { dir: folder, kind: 'meeting', micSpeech: [] };
  const window = { isDestroyed: () => false } as PlatformWindow;
  let core = createCaptionCore({ timing: streamTiming(), onEvent: () => {} });
  const live = createLive({
    userData: folder,
    settings: () => ({ liveCaptionEngine: 'tavlo-stream' }),
    speech: {
      ...tools,
      priority: createPriority(),
      memory: createModelMemory({ speechRuntime: tools.runtime }),
      createDiarizeThread: () => ({ diarizeWav: async () => [], end: () => {} }),
    } as unknown as Speech,
    createCaptionEngine({ onEvent }) {
      core = createCaptionCore({ timing: streamTiming(), onEvent });
      const nothing = { pendingMs: 0, skipAheadCount: 0 };
      const getState = () => ({ ...core.getState(), ...nothing });
      return { native: false, push: () => {}, finalize: async () => {}, close: core.close, getState };
    },
    diarizeEveryMs: () => 1e9,
    isPaused: () => false,
    captures: () => new Map([['one', meeting]]),
    mainWindow: () => window,
    push: () => {},
    tellDegraded: () => {},
  });
  live.ensureLive(meeting, 'one');

  let said = 0;
  async function hear(sentences: number): Promise<number> {
    const times: number[] = [];
    for (const end = said + sentences; said < end; said += 1) {
      const text = `Point ${said} on the list of today is about the offices in town ${said % 97}.`;
      const spoken = { startMs: said * 4000, endMs: said * 4000 + 3500 };
      for (const words of [20, 40, 60, text.length]) {
        times.push(await timed(() => core.setOpenPhrase({ text: text.slice(0, words), ...spoken })));
      }
      times.push(await timed(core.commitOpenPhrase));
      await wait(1);
    }
    return times.reduce((sum, ms) => sum + ms, 0) / times.length;
  }

  try {
    await hear(100);
    const atFirst = await hear(100);
    await hear(2500);
    const name = 'Time in the main process per change of the captions';
    return [
      { name, ours: atFirst, unit: 'ms' },
      { name: '  in the third hour', ours: await hear(100), unit: 'ms' },
    ];
  } finally {
    live.dropLive(meeting, 'one');
    await tools.runtime.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

export const measureCaptions = async (extent: Extent): Promise<Figure[]> => [
  ...(await measureWholeWay(extent)),
  ...(await measureMainProcess()),
];
