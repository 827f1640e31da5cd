import { expect, test } from 'vitest';
import { cutLongWindow, msToSamples, splitSpeechWindows } from './speech-windows';

/** Returns one level for each 30 ms: that of speech within the given ranges, and a slightly lower one elsewhere. */
function levels(ms: number, ...voiced: [number, number][]) {
  const isVoiced = (at: number) => voiced.some(([from, to]) => at >= from && at < to);
  return Array.from({ length: Math.ceil(ms / 30) }, (_, i): number => (isVoiced(i * 30) ? 40 : 39));
}
const windowsIn = (ms: number, ...voiced: [number, number][]) =>
  splitSpeechWindows(levels(ms, ...voiced), msToSamples(ms)).map(({ from, to }) => [from / 16, to / 16]);

test('begins a window shortly before the speech, and ends it after a longer pause', () => {
  expect(windowsIn(6000, [1200, 1230])).toEqual([[1050, 1620]]);
  expect(windowsIn(6000, [0, 600], [990, 1500], [3000, 6000])).toEqual([
    [0, 1890],
    [2850, 6000],
  ]);
  expect(windowsIn(6000)).toEqual([]);
  expect(windowsIn(400, [330, 400])).toEqual([]);
});

test('splits a long window at its quietest moment', () => {
  const loud = levels(130_000, [0, 130_000]);
  loud[1700] = 3;
  loud[100] = 1;
  const cuts = cutLongWindow({ from: 0, to: msToSamples(130_000) }, loud).map(({ from, to }) => [from / 16, to / 16]);
  expect(cuts).toEqual([
    [0, 51_000],
    [51_000, 96_000],
    [96_000, 130_000],
  ]);
});
