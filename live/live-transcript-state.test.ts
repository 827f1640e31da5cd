import { expect, test } from 'vitest';
import type { TranscribeWindow } from '../speech/transcribe-window';
import {
  appendWindow,
  applyTranscriptResult,
  commitTrailingPartials,
  createSession,
  shouldEnqueueLivePcm,
} from './live-transcript-state';

const tone = (level: number, ms = 1000) => new Uint8Array(new Int16Array(ms * 16).fill(level).buffer);
const said = (startMs: number, endMs: number, text: string) => ({ startMs, endMs, text });

test('a lane goes on from its checkpoint, in the folder it has now', () => {
  const loaded = { failedWindows: 3, committedProse: '[0:01] So.', workDir: '/old' };
  expect(createSession('/new', () => loaded)).toMatchObject({ ...loaded, segments: [], workDir: '/new' });
});

test('only speech of some length is worth a window', () => {
  const pieces = [tone(28, 300), tone(28, 299), tone(27), tone(0), new Uint8Array(0)];
  expect(pieces.map(shouldEnqueueLivePcm)).toEqual([true, false, false, false, false]);
});

const open = applyTranscriptResult(
  { ...createSession('/work'), lastError: { code: 'LIVE_WINDOW_ERROR', message: '' } },
  [said(9000, 11_000, 'We will'), said(12_000, 13_000, 'And then')],
  'partial',
);

test('final text takes the place of open text up to its end', () => {
  expect(open).toMatchObject({ caption: 'And then', segments: [] });
  expect(open).not.toHaveProperty('lastError');
  const settled = applyTranscriptResult(open, [said(9000, 12_000, 'We will ship it.')]);
  expect(settled.segments).toEqual([said(9000, 12_000, 'We will ship it.')]);
  expect(settled.partial).toEqual([said(12_000, 13_000, 'And then')]);
  expect(commitTrailingPartials(settled)).toMatchObject({ partial: [], caption: 'And then' });
  expect(open.partial).toHaveLength(2);
});

test('a final window without text settles what is open, unless it is silent', async () => {
  const asked: unknown[] = [];
  const hearNothing: TranscribeWindow = async (_pcm, _offsetMs, workDir, { partial, liveCaptions } = {}) => {
    asked.push([workDir, partial, liveCaptions]);
    return [];
  };
  const append = (level: number, kind: 'partial' | 'final') =>
    appendWindow(open, { pcm: tone(level), offsetMs: 9000, kind }, {}, hearNothing);
  expect((await append(27, 'final')).partial).toHaveLength(2);
  expect((await append(900, 'partial')).partial).toHaveLength(2);
  expect((await append(900, 'final')).segments.map(({ text }) => text)).toEqual(['We will', 'And then']);
  expect(asked).toEqual([
    ['/work', true, false],
    ['/work', false, true],
  ]);
});
