import { expect, test } from 'vitest';
import { createCentring } from './one-sided';

const RATE = 48_000;
const PIECE = 480;
const NOISE = 0.0003;

/** Speech on one side and how loud it is on the other one, in stretches of half a second. */
test.each([
  [
    'a microphone in the first input',
    [
      [0.1, 0],
      [NOISE, 0],
      [0.1, 0],
    ],
    [
      [0.1, 0.1],
      [NOISE, NOISE],
      [0.1, 0.1],
    ],
  ],
  ['a microphone in the second input', [[NOISE, 0.05]], [[0.05, 0.05]]],
  [
    'a stereo microphone with somebody on its left',
    [
      [0.1, 0.01],
      [0.01, 0.1],
    ],
    [
      [0.1, 0.01],
      [0.01, 0.1],
    ],
  ],
  [
    'a second person who begins later',
    [
      [0.1, 0],
      [NOISE, 0.1],
      [0.1, 0],
    ],
    [
      [0.1, 0.1],
      [NOISE, 0.1],
      [0.1, 0],
    ],
  ],
])('%s is heard on the right sides', (_name, given, expected) => {
  const centre = createCentring();
  const heard = given.map((levels) => {
    let last: number[] = [];
    for (let piece = 0; piece < 50; piece += 1) {
      const planes = levels.map((level) => new Float32Array(PIECE).fill(level));
      last = centre(planes, RATE).map((plane) => Number(plane.at(-1)?.toPrecision(3)));
    }
    return last;
  });
  expect(heard).toEqual(expected);
});
