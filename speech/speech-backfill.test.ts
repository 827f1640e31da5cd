import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { checkoutFolder } from '../core/folders';
import { heardByFullSizedModel, type ModelHabits } from '../tests/full-sized-model';
import { makeMedia } from '../tests/media';
import { toTimedProse } from './format-transcript';
import { pcmDurationMs, pcmToWav } from './pcm';
import { backfillSpeechWindows } from './speech-backfill';
import { createWhisper } from './tools/whisper';
import { createWhisperRuntime } from './tools/whisper-runtime';
import { createWindowTranscriber, type TranscribeWindow } from './transcribe-window';
import type { TranscriptSegment } from './transcript-segment';

const folder = mkdtempSync(join(tmpdir(), 'backfill-'));
const wavPath = join(folder, 'audio.wav');
afterAll(() => rmSync(folder, { recursive: true }));

type Said = [startMs: number, endMs: number, text: string];
const asSegments = (said: Said[]): TranscriptSegment[] =>
  said.map(([startMs, endMs, text]) => ({ startMs, endMs, text }));

/**
 * Backfills a recording in which `spoken` was said, after a first pass that returned `pass`. The fake recogniser hears
 * everything in its window except for what is `unclear`. In windows longer than `stuckAfterMs`, it repeats the first
 * sentence.
 */
async function backfilled(
  durationMs: number,
  spoken: Said[],
  pass: Said[],
  captions: Said[] = [],
  unclear: Said[] = [],
  stuckAfterMs = Number.POSITIVE_INFINITY,
  inOneSegment = false,
) {
  const pcm = new Int16Array(durationMs * 16);
  for (const [startMs, endMs] of [...spoken, ...unclear]) pcm.fill(900, startMs * 16, endMs * 16);
  writeFileSync(wavPath, pcmToWav(new Uint8Array(pcm.buffer)));
  const windows: [number, number][] = [];
  const transcribeWindow: TranscribeWindow = async (pcm, offsetMs) => {
    const untilMs = offsetMs + pcmDurationMs(pcm);
    windows.push([offsetMs, untilMs]);
    const heard = spoken.filter(([startMs, endMs]) => startMs < untilMs && endMs > offsetMs);
    const isStuck = untilMs - offsetMs > stuckAfterMs;
    if (!isStuck) return asSegments(heard);
    const [[from, to, text] = [0, 0, '']] = heard;
    return asSegments(
      inOneSegment ? [[from, heard.at(-1)?.[1] ?? to, text]] : heard.map(([from, to]) => [from, to, text]),
    );
  };
  const outside = { transcribeWindow, ensureStarted: async () => true };
  const options = { captions: asSegments(captions) };
  const segments = await backfillSpeechWindows(asSegments(pass), wavPath, folder, options, outside);
  return { windows, said: segments.map(({ startMs, endMs = 0, text }): Said => [startMs, endMs, text]) };
}

const start: Said = [0, 2000, 'We will ship it.'];
const lost: Said = [4000, 6000, 'But who tests it?'];
const end: Said = [10_000, 12_000, 'Then we rest.'];

test('transcribes again only what the pass has missed', async () => {
  const whole = await backfilled(12_000, [start, lost, end], [start, end]);
  expect(whole).toEqual({ windows: [[3740, 6490]], said: [start, lost, end] });
  const roughly: Said[] = [start, [4700, 5400, lost[2]], [9500, 11_300, end[2]]];
  const good = await backfilled(12_000, [start, lost, end], roughly);
  expect(good.windows).toEqual([]);
});

test('fails on a full disk, where the pass may have stored only the beginning of its text', async () => {
  await backfilled(12_000, [start, lost, end], [start]);
  const outside = {
    transcribeWindow: () => Promise.reject(new Error('ENOSPC: no space left on device, write')),
    ensureStarted: async () => true,
  };
  const working = backfillSpeechWindows(asSegments([start]), wavPath, folder, {}, outside);
  await expect(working).rejects.toThrow('no space left');
});

test.each([
  ['the beginning', [0], ''],
  ['the middle', [1], ''],
  ['the end', [2], ''],
  ['everything', [0, 1, 2], ''],
  ['the beginning, which it marked as silent', [0], '[BLANK_AUDIO]'],
  ['the beginning, which it marked as music', [0], '♪♪'],
])('finds speech that the pass has missed: %s', async (_, left, written) => {
  const said = [8000, 10_500, 12_800].map((startMs, i): Said => [startMs, startMs + 900, `Here comes ${i}.`]);
  const pass = said.filter((_, i) => !left.includes(i));
  const over: Said[] = written ? [[0, 9500, written]] : [];
  expect((await backfilled(15_000, said, [...over, ...pass])).said).toEqual(said);
});

test('transcribes phrases one by one if the model misses them together', async () => {
  const phrases: Said[] = [
    [2300, 3300, 'On Friday.'],
    [4500, 5600, 'But who tests it?'],
  ];
  const said = [start, ...phrases, end];
  await backfilled(12_000, said, said);
  const transcribeWindow: TranscribeWindow = async (pcm, offsetMs) => {
    const untilMs = offsetMs + pcmDurationMs(pcm);
    const heard = phrases.filter(([startMs, endMs]) => startMs < untilMs && endMs > offsetMs);
    return asSegments(heard.length > 1 ? [[1500, 2400, 'Ship it.']] : heard);
  };
  const outside = { transcribeWindow, ensureStarted: async () => true };
  const segments = await backfillSpeechWindows(asSegments([start, end]), wavPath, folder, {}, outside);
  expect(segments).toEqual(asSegments(said));
});

test('keeps a short answer, whatever is said next', async () => {
  const said: Said[] = [
    [0, 3000, 'Is the contract signed?'],
    [3000, 6000, 'No.'],
    [6000, 9000, 'Now we talk about the budget.'],
  ];
  expect((await backfilled(14_000, said, said)).said).toEqual(said);
});

test('keeps the last word before a pause once, and drops text that was recognised in silence', async () => {
  const invented: Said = [13_000, 16_000, 'Is the report on Monday.'];
  const lastWord: Said = [1760, 1990, 'one.'];
  const { said } = await backfilled(16_000, [start, lastWord, lost, end], [start, end, invented]);
  expect(said).toEqual([start, lost, end]);
});

test('keeps words once if they are spoken after the end of their segment', async () => {
  const sentence: Said[] = [
    [0, 2600, 'We will ship the new beta'],
    [2600, 4000, 'on Friday.'],
  ];
  const { said } = await backfilled(
    12_000,
    [...sentence, end],
    [[0, 2500, 'We will ship the new beta on Friday.'], end],
  );
  expect(said.map(([, , text]) => text)).toEqual(['We will ship the new beta on Friday.', end[2]]);
});

test('keeps the end of a split sentence that has no duration, but drops whole sentences without one', async () => {
  const [begin, rest] = [
    'We will ship the new beta to everybody who',
    'has asked for it, as soon as nothing is left to do.',
  ];
  const pass: Said[] = [
    [0, 6000, begin],
    [6000, 6000, rest],
    [6000, 6000, 'Thank you for your time, and see you next week.'],
  ];
  const { said } = await backfilled(12_000, [[0, 6000, `${begin} ${rest}`], end], [...pass, end]);
  expect(said.map(([, , text]) => text)).toEqual([`${begin} ${rest}`, end[2]]);
});

test.each<[string, Said[], Said[]]>([
  ['has the same sentence a little earlier', [[3000, 5000, 'but who tests it']], []],
  ['has two sentences in one line', [[3900, 11_800, 'But who tests it? Then we can rest.']], []],
  [
    'has a sentence that the file lacks',
    [
      [7000, 8900, 'Ann does.'],
      [10_000, 12_000, 'Then we rest'],
    ],
    [[7000, 8900, 'Ann does.']],
  ],
  [
    'continues after the end of the file',
    [[13_000, 14_000, 'Good night everybody.']],
    [[13_000, 14_000, 'Good night everybody.']],
  ],
  ['comes late', [[12_100, 13_000, 'Then we rest']], []],
  ['has words where nobody speaks', [[7000, 8900, 'Is the report on Monday?']], []],
])('adds only missing sentences from a caption that %s', async (_, captions, added) => {
  const spoken = added.filter(([startMs]) => startMs < 12_000);
  const { said } = await backfilled(12_000, [start, lost, end], [start, lost, end], captions, spoken);
  expect(said).toEqual([start, lost, ...spoken, end, ...added.filter(([startMs]) => startMs > 12_000)]);
});

test('ends the last sentence with the recording', async () => {
  expect((await backfilled(12_000, [start, lost, end], [start, lost, [7000, 1e300, end[2]]])).said.at(-1)?.[1]).toBe(
    12_000,
  );
});

test('ignores silence, but finds speech in a long gap', async () => {
  const late: Said = [90_000, 92_000, 'Are you still there?'];
  const thanks: Said = [200_000, 202_000, 'Thanks.'];
  const others = Array.from({ length: 10 }, (_, i): Said => [210_000 + i * 3000, 212_000 + i * 3000, `Line ${i}.`]);
  const { windows, said } = await backfilled(240_000, [start, late, thanks, ...others], [start, thanks, ...others]);
  expect(said).toContainEqual(late);
  expect(windows).toHaveLength(1);
  expect((await backfilled(12_000, [start, end], [start, end])).windows).toEqual([]);
});

test('replaces a long segment with the sentences in its pieces, each of them once', async () => {
  const sentences: Said[] = [
    [0, 4000, 'First we talk about the plan.'],
    [5000, 9500, 'The plan is good and long.'],
    [10_500, 15_000, 'Long and boring it is.'],
    [16_000, 21_000, 'Now everybody goes home.'],
  ];
  const cue: Said = [0, 21_000, 'First we talk about the plan, and everybody goes home.'];
  expect((await backfilled(21_000, sentences, [cue])).said.map(([, , text]) => text)).toEqual([
    'First we talk about the plan.',
    'The plan is good and long.',
    'Long and boring it is.',
    'Now everybody goes home.',
  ]);
  expect((await backfilled(21_000, [[0, 5010, 'First.']], [cue])).said).toEqual([[0, 5010, cue[2]]]);
});

/** Four minutes of speech, with short and long pauses in turn. */
const talk = Array.from({ length: 50 }, (_, i): Said => {
  const startMs = 900 + i * 4800 - (i % 2) * 1200;
  const more = i % 5 ? '' : ', and everybody here';
  return [startMs, startMs + 3000, `Now we talk about question number ${i}${more}.`];
});

test.each<[string, ModelHabits]>([
  ['lets segments last until the next one', { edgeToEdge: true }],
  ['cuts segments anywhere', { edgeToEdge: true, longest: 30 }],
  ['gives times that are half a second off', { edgeToEdge: true, offMs: 500 }],
  ['repeats itself for two minutes', { loop: [60_000, 180_000] }],
  ['repeats a sentence of two segments', { edgeToEdge: true, longest: 30, loop: [60_000, 180_000] }],
  ['writes music where nobody speaks', { inSilence: '♪♪' }],
  ['invents words where nobody speaks', { edgeToEdge: true, inSilence: 'So this is what we are going to do.' }],
])('restores a whole talk with its paragraphs when the model %s', async (_, habits) => {
  const durationMs = 250_000;
  const spoken = asSegments(talk) as Required<TranscriptSegment>[];
  const pass = heardByFullSizedModel(spoken, durationMs, habits);
  const { said } = await backfilled(
    durationMs,
    talk,
    pass.map(({ startMs, endMs, text }) => [startMs, endMs, text]),
  );
  const wordsOf = (segments: Said[]) => toTimedProse(asSegments(segments)).replaceAll(/^\[\d:]+\] /gm, '');
  expect(wordsOf(said)).toBe(wordsOf(talk));
});

test.each([
  ['many segments', false],
  ['a single segment', true],
])('restores speech without pauses when the model gets stuck again, in %s', async (_, inOneSegment) => {
  const quick = Array.from(
    { length: 80 },
    (_, i): Said => [i * 3000, i * 3000 + 2630, `Now comes question number ${i}.`],
  );
  const pass = heardByFullSizedModel(asSegments(quick) as Required<TranscriptSegment>[], 240_000, {
    loop: [30_000, 210_000],
  });
  const looped = pass.map(({ startMs, endMs, text }): Said => [startMs, endMs, text]);
  const { said } = await backfilled(240_000, quick, looped, [], [], 20_000, inOneSegment);
  expect(said.map(([, , text]) => text)).toEqual(quick.map(([, , text]) => text));
});

const minute = Array.from({ length: 5 }, (_, i): Said => [i * 15_000, i * 15_000 + 8000, `Here comes topic ${i + 1}.`]);

test('replaces a pass that heard almost nothing, unless the second attempt finds even less', async () => {
  const sparse: Said[] = [[0, 70_000, 'Here comes the topic.']];
  expect((await backfilled(70_000, minute, sparse)).said).toEqual(minute);
  expect((await backfilled(70_000, minute.slice(0, 1), [[0, 70_000, 'So much was said there.']])).said).toHaveLength(1);
  expect((await backfilled(70_000, minute, [])).said).toEqual(minute);
});

test('does not ask the command line again when the server hears only noise', async () => {
  const knocks = Array.from({ length: 5 }, (_, i): Said => [i * 2000, i * 2000 + 300, 'Knock.']);
  await backfilled(10_000, knocks, []);
  const inferPcm = vi.fn(async () => []);
  const runCliExclusive = vi.fn();
  const server = { inferPcm, runCliExclusive, perSliceCliBlocked: () => false, waitForStartRetry: async () => true };
  const outside = { ensureStarted: async () => true, ...createWindowTranscriber(server, {} as never) };
  expect(await backfillSpeechWindows([], wavPath, folder, {}, outside)).toEqual([]);
  expect([inferPcm.mock.calls.length, runCliExclusive.mock.calls.length]).toEqual([1, 0]);
});

test('keeps the first pass if the audio is unreadable, but fails if there is no text at all', async () => {
  const outside = { transcribeWindow: async () => [], ensureStarted: async () => true };
  writeFileSync(wavPath, pcmToWav(new Uint8Array(2), 8000));
  const segments = asSegments([start]);
  expect(await backfillSpeechWindows(segments, wavPath, folder, {}, outside)).toBe(segments);
  await expect(backfillSpeechWindows([], wavPath, folder, {}, outside)).rejects.toThrow('Expected mono 16 kHz');
});

test.each([
  ['server', false],
  ['command line', true],
])('finds a missing sentence with the real %s', async (_, preferCli) => {
  const vendor = join(checkoutFolder, 'vendor', 'whisper');
  const whisper = createWhisper({ userData: folder, resourcesPath: folder, vendor, useTestModel: true });
  mkdirSync(dirname(whisper.downloadedModelPath()), { recursive: true });
  copyFileSync(join(checkoutFolder, 'tests/models/speech/ggml-test.en.bin'), whisper.downloadedModelPath());
  const runtime = createWhisperRuntime({ whisper });
  onTestFinished(runtime.stop);

  const spoken = ['The budget is approved.', 'Dana will send the report on Friday.', 'Thanks everyone.'];
  makeMedia(wavPath, { picture: false, spoken: spoken.map((text) => ({ text, pauseSeconds: 2 })) });
  const pass = asSegments([
    [0, 1500, 'The budget is approved.'],
    [8300, 9500, 'Thanks everyone.'],
  ]);
  const outside = { ...runtime, ...createWindowTranscriber(runtime, whisper) };
  const segments = await backfillSpeechWindows(pass, wavPath, join(folder, 'work'), { preferCli }, outside);
  expect(segments.map(({ text }) => text)).toEqual(spoken);
});
