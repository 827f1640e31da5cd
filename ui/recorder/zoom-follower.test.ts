import { expect, test } from 'vitest';
import { createZoomFollower, hexToRgba } from './zoom-follower';

const at = (t: number, x: number, more = {}) => ({ u: 0.5, v: 0.5, x, y: 0, click: false, t, ...more });

test('zooms in while the pointer moves fast, and out again when it rests', () => {
  const follower = createZoomFollower({ zoom: true, bounce: true, zoomSpeed: 'normal' });
  let scale = 0;
  for (let t = 0; t < 20_000; t += 16) {
    follower.push(at(t, t * 0.84));
    scale = follower.frame(t).scale;
  }
  expect(scale).toBeCloseTo(1.275, 2);
  for (let t = 20_000; t < 40_000; t += 100) follower.push(at(t, 16_800));
  for (let t = 20_000; t < 40_000; t += 33) scale = follower.frame(t).scale;
  expect(scale).toBeCloseTo(1, 3);
  // After a stall of a minute, the picture doesn't jump.
  follower.push(at(40_000, 0, { u: 1 }));
  expect(follower.frame(100_000).x).toBeLessThan(0.55);
});

test('shows a click for a second, and only inside the picture', () => {
  let now = 0;
  const follower = createZoomFollower({ zoom: false, bounce: true, zoomSpeed: 'fast' }, () => now);
  follower.push(at(0, 0, { click: true, u: 1.2 }));
  follower.push(at(0, 0, { click: true, u: 0.2 }));
  const fades = [0, 250, 500, 750, 1000].map((time) => {
    now = time;
    return follower.frame(now).clicks.map(({ u, fade }) => [u, fade]);
  });
  expect(fades).toEqual([[[0.2, 0]], [[0.2, 0.5]], [[0.2, 1]], [[0.2, 0.5]], []]);
});

test.each([
  ['#abc', 'rgba(170, 187, 204, 0.5)'],
  ['#5B35FF', 'rgba(91, 53, 255, 0.5)'],
  ['green', 'rgba(157, 244, 28, 0.5)'],
])('the colour %s is drawn as %s', (colour, drawn) => {
  expect(hexToRgba(colour, 0.5)).toBe(drawn);
});
