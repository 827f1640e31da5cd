import { expect, test } from 'vitest';
import { captureProfile, fitCaptureSize, isLowEndDevice } from './quality-presets';

test.each([
  [1920, 1080, 1280, '1280x720'],
  [1920, 1080, 1920, '1920x1080'],
  [1367, 769, 1920, '1366x768'],
  [3440, 1440, 1920, '1920x804'],
  [1, 1, 1280, '2x2'],
])('fits a source of %ix%i into a width of %i, with even sides', (width, height, maxWidth, expected) => {
  const size = fitCaptureSize(width, height, maxWidth);
  expect(`${size.width}x${size.height}`).toBe(expected);
});

test('limits recordings on a low-end computer, even at the best quality', () => {
  expect([{ cores: 4 }, { cores: 8, memoryGb: 4 }, { cores: 8 }, {}].map(isLowEndDevice)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  const least = { maxWidth: 1280, fps: 15, videoBitsPerSecond: 1_200_000, audioBitsPerSecond: 96_000 };
  expect(captureProfile('sharp', true)).toEqual(least);
  expect(captureProfile(undefined, false)).toEqual({ ...least, fps: 24 });
});
