import { expect, test } from 'vitest';
import { createSoundTimeline, SOUND_RATE } from './sound-timeline';

const PIECE = 1024;

type Device = {
  seconds: number;
  toldRate: number;
  realRate: number;
  isLost: (atMs: number) => boolean;
  jitterMs: number;
};

/**
 * Returns what the timeline makes of a sound that a device delivers piece by piece. The device's clock may be wrong,
 * and pieces may be lost.
 */
function heard(
  soundAt: (seconds: number) => number,
  {
    seconds = 60,
    toldRate = SOUND_RATE,
    realRate = toldRate,
    isLost = () => false,
    jitterMs = 0,
  }: Partial<Device> = {},
): Float32Array {
  const timeline = createSoundTimeline(0);
  const left = new Float32Array((seconds + 1) * SOUND_RATE);
  for (let given = 0; given < seconds * realRate; given += PIECE) {
    const atMs = (given / realRate) * 1000;
    const samples = Float32Array.from({ length: PIECE }, (_, index) => soundAt((given + index) / realRate));
    if (isLost(atMs)) continue;
    const until = timeline.add('microphone', [samples], toldRate, atMs + jitterMs * Math.sin(given));
    for (let piece = timeline.take(until); piece; piece = timeline.take(until)) {
      left.set(piece.planes[0] ?? [], Math.round((piece.atMs / 1000) * SOUND_RATE));
    }
  }
  return left;
}

/** A click that lasts a thousandth of a second, once a second. */
const clicks = (seconds: number) => (seconds % 1 < 0.001 ? Math.sin((seconds % 1) * 1000 * Math.PI) : 0);

test.each([
  ['a clock that runs 0.03 % fast', { realRate: SOUND_RATE * 1.0003 }],
  ['another sample rate and inexact times', { toldRate: 44_100, jitterMs: 5 }],
  ['half a second of lost sound', { isLost: (atMs: number) => atMs > 10_200 && atMs < 10_700 }],
])('keeps sounds at the time when they were captured, despite %s', (_name, device) => {
  const left = heard(clicks, device);
  const misplaced = [];
  let found = 0;
  for (let at = 0; at < left.length; at += 1) {
    if ((left[at] as number) < 0.5) continue;
    found += 1;
    const second = at / SOUND_RATE;
    misplaced.push(Math.abs(second - Math.round(second)) * 1000);
    at += SOUND_RATE / 2;
  }
  expect(found).toBeGreaterThan(56);
  expect(Math.max(...misplaced)).toBeLessThan(10);
});

test('keeps a tone clean when it is converted from another sample rate', () => {
  const tone = (hertz: number) => (seconds: number) => Math.sin(2 * Math.PI * hertz * seconds);
  for (const hertz of [440, 9_000]) {
    const left = heard(tone(hertz), { seconds: 2, toldRate: 44_100 }).subarray(SOUND_RATE / 2, SOUND_RATE);
    const noise = left.reduce(
      (most, value, index) => Math.max(most, Math.abs(value - tone(hertz)(0.5 + index / SOUND_RATE))),
      0,
    );
    expect(noise).toBeLessThan(0.003);
  }
});
