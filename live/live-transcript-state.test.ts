import { expect, test } from 'vitest';
import {
  applyTranscriptResult,
  commitTrailingPartials,
  createSession,
  shouldEnqueueLivePcm,
} from './live-transcript-state';

const tone = (level: number, ms = 1000) => new Uint8Array(new Int16Array(ms * 16).fill(level).buffer);
const said = (startMs: number, endMs: number, text: string) => ({ startMs, endMs, text });

test('continues from a checkpoint, but in the folder that was given', () => {
  const loaded = { failedWindows: 3, committedProse: '[0:01] So.', workDir: '/old' };
  expect(createSession('/new', () => loaded)).toMatchObject({ ...loaded, segments: [], workDir: '/new' });
});

test('only transcribes audio that is loud and long enough', () => {
  const pieces = [tone(28, 300), tone(28, 299), tone(27), tone(0), new Uint8Array(0)];
  expect(pieces.map(shouldEnqueueLivePcm)).toEqual([true, false, false, false, false]);
});

const open = {
  ...createSession('/work'),
  lastError: { code: 'LIVE_WINDOW_ERROR', message: '' },
  partial: [said(9000, 11_000, 'We will'), said(12_000, 13_000, 'And then')],
};

test('replaces open text with final text from the same time, and settles the rest at the end', () => {
  const settled = applyTranscriptResult(open, [said(9000, 12_000, 'We will ship it.')]);
  expect(settled).not.toHaveProperty('lastError');
  expect(settled.segments).toEqual([said(9000, 12_000, 'We will ship it.')]);
  expect(settled.partial).toEqual([said(12_000, 13_000, 'And then')]);
  expect(commitTrailingPartials(settled)).toMatchObject({ partial: [], caption: 'And then' });
  expect(open.partial).toHaveLength(2);
});
