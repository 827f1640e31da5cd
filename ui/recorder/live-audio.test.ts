import { expect, test } from 'vitest';
import { createPcmChunker, floatToInt16 } from './pcm-chunker';
import { createResampler } from './resampler';
import { createSpeechDetector } from './speech-segmenter';

const ramp = (length: number) => Float32Array.from({ length }, (_, i) => i / length);

test.each([44_100, 48_000, 8_000])('resamples sound at %i Hz in pieces exactly as in one block', (rate) => {
  const input = ramp(10_000);
  const whole = createResampler(rate)(input);
  const inPieces = createResampler(rate);
  const pieces: number[] = [];
  for (let from = 0, length = 1; from < input.length; from += length, length = (length * 7) % 613) {
    pieces.push(...inPieces(input.subarray(from, from + length)));
  }
  expect(whole).toHaveLength(Math.floor(9_999 / (rate / 16_000)) + 1);
  expect(pieces).toEqual([...whole]);
  whole.forEach((sample, i) => {
    expect(Math.abs(sample - (i * rate) / 16_000 / 10_000)).toBeLessThan(1e-6);
  });
});

test('refuses an impossible sample rate', () => {
  for (const rate of [0, -1, Number.NaN]) expect(() => createResampler(rate)).toThrow('Invalid audio sample rate');
});

test('cuts sound into chunks without gaps, of which the last one is shorter', () => {
  const chunks: [bytes: number, offsetMs: number][] = [];
  const chunker = createPcmChunker(48_000, (pcm, offsetMs) => chunks.push([pcm.length, offsetMs]));
  // They become 3500 samples at 16 kHz.
  for (let i = 0; i < 7; i += 1) chunker.push(new Float32Array(1500));
  chunker.flush();
  chunker.flush();
  expect(chunks).toEqual([
    [3200, 0],
    [3200, 100],
    [600, 200],
  ]);
});

test('limits samples that are out of range', () => {
  const pcm = floatToInt16(Float32Array.of(1.5, -1.5, 0.5, -0.5));
  expect([...new Int16Array(pcm.buffer)]).toEqual([32_767, -32_768, 16_383, -16_384]);
});

test('speech begins a little before it is detected and ends after a short silence', () => {
  const ranges: [number, number][] = [];
  let now = 0;
  const detector = createSpeechDetector(
    () => now,
    (start, end) => ranges.push([start, end]),
  );
  const listen = (until: number, level: number) => {
    for (; now < until; now += 85) detector.push(level);
  };
  listen(5_015, 0.001);
  const start = now;
  listen(8_000, 0.2);
  const lastLoud = now - 85;
  listen(12_000, 0.001);
  expect(ranges).toEqual([[start - 80, lastLoud + 340]]);
  listen(13_000, 0.2);
  detector.flush();
  detector.flush();
  expect(ranges).toHaveLength(2);
});

test.each([
  [3_000, [[0, 3_290]]],
  [-1_000, []],
])('a user who talks from the countdown until %i ms of the recording is detected at %j', (until, heard) => {
  const ranges: [number, number][] = [];
  let now = -3_000;
  const detector = createSpeechDetector(
    () => Math.max(0, now),
    (start, end) => ranges.push([start, end]),
  );
  for (; now < 6_000; now += 85) detector.push(now > -1_500 && now < until ? 0.2 : 0.001);
  expect(ranges).toEqual(heard);
});

test('detects a user who talks from the start only after their first pause', () => {
  const ranges: [number, number][] = [];
  let now = 0;
  const detector = createSpeechDetector(
    () => now,
    (start, end) => ranges.push([start, end]),
  );
  for (; now < 6_000; now += 100) detector.push(now % 2_000 < 1_500 ? 0.2 : 0.001);
  expect(ranges).toEqual([
    [1_920, 3_700],
    [3_920, 5_700],
  ]);
});

/** Whether the user speaks: for 2.5 of every 4 seconds. */
const isSpeech = (at: number) => at % 4_000 > 1_500;
const isOther = (at: number) => at % 8_000 > 4_000 && isSpeech(at);
test.each([
  ['nothing', () => 0, 15],
  ['music', (at: number) => (at % 500 < 250 ? 0.1 : 0.05), 15],
  ['somebody else, 400 ms before the microphone hears it', (at: number) => Number(isOther(at + 400)), 8],
  ['somebody else, 150 ms after the microphone hears it', (at: number) => Number(isOther(at - 150)), 8],
  [
    'somebody else without a pause, while the microphone changes',
    (at: number) => Number(isOther(at) || (at > 28_000 && at < 36_000)),
    7,
    28_500,
  ],
])("finds the user's speech while the speakers play %s", (_, playedAt, times, changesAt = Number.POSITIVE_INFINITY) => {
  const starts: number[] = [];
  let now = 0;
  const detector = createSpeechDetector(
    () => now,
    (start) => starts.push(start),
  );
  for (; now < 60_000; now += 85) {
    if (now >= changesAt && now < changesAt + 85) detector.changeMicrophone();
    detector.push(isSpeech(now) ? 0.1 : 0.001, playedAt(now));
  }
  detector.flush();
  expect(starts).toHaveLength(times);
});

test("doesn't take constant noise for speech", () => {
  const ranges: number[] = [];
  const detector = createSpeechDetector(
    () => 0,
    (start) => ranges.push(start),
  );
  for (let i = 0; i < 100; i += 1) detector.push(0.1);
  detector.flush();
  expect(ranges).toEqual([]);
});
