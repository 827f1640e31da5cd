import { expect, test } from 'vitest';
import type { RecorderStatus } from '../../capture/recorder/recorder-status';
import { clampRect, FIRST_STATUS, placeOnPage, statusArrived, takesMouse, wantedSize } from './overlay-rules';

const recording: RecorderStatus = { phase: 'recording', elapsed: 5000 };

test.each<[string, RecorderStatus, { drawing?: boolean; collapsed?: boolean }, object | null, boolean]>([
  ['before the first status', {}, {}, { fill: true }, false],
  ['after a failed countdown', { phase: 'countdown', error: 'No' }, {}, { fill: true }, true],
  ['while recording', recording, {}, { width: 440, height: 72 }, true],
  ['in a capture for AI, opened', { ...recording, ai: true }, { collapsed: false }, { width: 720, height: 124 }, true],
  ['with the camera', { ...recording, webcam: true }, {}, { fill: true }, false],
  ['while drawing', recording, { drawing: true }, null, false],
  ['with drawings, after the pen was put away', { ...recording, drawn: true }, {}, { fill: true }, false],
  ['while saving', { phase: 'saving' }, {}, null, true],
])('size and mouse input of the overlay: %s', (_name, status, { drawing = false, collapsed = true }, size, mouse) => {
  expect(wantedSize({ status, drawing, collapsed })).toEqual(size);
  expect(takesMouse(status, drawing)).toBe(mouse);
});

test("shows only the recorder's status, which doesn't hide an error from elsewhere", () => {
  let status = statusArrived(FIRST_STATUS, { ...recording, paused: true });
  const before = status;
  status = statusArrived(status, { phase: 'transcribing', meetingId: 'm1', notice: 'Last meeting' });
  expect(status).toBe(before);
  status = statusArrived(status, { error: 'Disk full' });
  expect(status).toMatchObject({ recorder: { phase: 'recording', paused: true }, sideError: 'Disk full' });
  expect(status.recorder.error).toBeUndefined();
  status = statusArrived(status, { ...recording, error: '' });
  expect(status.sideError).toBe('Disk full');
  expect(statusArrived(status, { error: '' }).sideError).toBe('');
  expect(statusArrived(status, { phase: 'saving' }).sideError).toBe('');
  expect(statusArrived(status, undefined)).toEqual({ recorder: {}, sideError: '' });
});

test('keeps the drawings between the stop and the last frame', () => {
  let status = statusArrived(FIRST_STATUS, { ...recording, drawn: true });
  status = statusArrived(status, { phase: 'saving', notice: 'Saving…' });
  expect(status.recorder).toEqual({ phase: 'saving', elapsed: 5000, drawn: true, notice: 'Saving…' });
  // The recorder doesn't know of the stop yet.
  expect(statusArrived(status, { ...recording, elapsed: 5200 })).toBe(status);
  expect(statusArrived(status, { phase: 'saving', drawn: false }).recorder.drawn).toBe(false);
});

const page = { width: 1440, height: 900 };
const narrow = { width: 800, height: 900 };
test.each([
  ['opened', placeOnPage({ x: 360, y: 810, width: 440, height: 72 }, false, page), [360, 810, 720]],
  ['closed', placeOnPage({ x: 360, y: 810, width: 720, height: 72 }, true, page), [360, 810, 440]],
  ['on a narrow page', placeOnPage({ x: 40, y: 766, width: 720, height: 72 }, true, narrow), [40, 766, 440]],
  ['opened at the edge', placeOnPage({ x: 1000, y: 828, width: 440, height: 72 }, false, page), [720, 828, 720]],
  ['dragged past the corner', clampRect({ x: -30, y: 2000, width: 440, height: 72 }, page), [8, 820, 440]],
])('the place of the console while the user draws: %s', (_name, place, expected) => {
  expect([place?.x, place?.y, place?.width]).toEqual(expected);
});
