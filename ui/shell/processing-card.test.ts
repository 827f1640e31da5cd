import { expect, test } from 'vitest';
import { translate } from '../strings';
import {
  type CardAction,
  meetingProcessingReducer,
  type ProcessingCardState,
  processingPhaseLabel,
  processingTitle,
} from './processing-card';

const t = (key: Parameters<typeof translate>[1], parameters?: Record<string, string | number>) =>
  translate('en', key, parameters);

const WORKING: ProcessingCardState = {
  status: 'processing',
  startedAt: '2026-03-02T10:00:00Z',
  phase: 'notes',
  meetingId: 'a',
};
const FAILED: ProcessingCardState = { ...WORKING, status: 'error', error: 'No space.', recovery: ['retry'] };
const at = '2026-03-02T11:00:00Z';

test.each<[string, ProcessingCardState | null, CardAction, Partial<ProcessingCardState> | null]>([
  ['a phase of a capture that is no meeting', null, { type: 'phase', phase: 'saving' }, null],
  ['a phase of the recorder', null, { type: 'phase', phase: 'recording', meeting: true }, null],
  ['the first phase', null, { type: 'phase', phase: 'saving', meeting: true, at }, { startedAt: at, phase: 'saving' }],
  [
    'the next phase',
    WORKING,
    { type: 'phase', phase: 'summary', meeting: true, title: '' },
    { ...WORKING, phase: 'summary' },
  ],
  [
    'a phase of another meeting, whose title it may not know',
    { ...WORKING, title: 'Standup' },
    { type: 'phase', phase: 'summary', meeting: true, meetingId: 'b' },
    { meetingId: 'b', phase: 'summary', title: undefined },
  ],
  ['a retry', FAILED, { type: 'phase', phase: 'notes', meeting: true, at }, { status: 'processing', startedAt: at }],
  ['a failure while there is no card', null, { type: 'phase', phase: 'meeting-failed', error: 'No.' }, null],
  [
    'a failure',
    WORKING,
    { type: 'phase', phase: 'meeting-failed', error: 'No.' },
    { status: 'error', error: 'No.', meetingId: 'a' },
  ],
  ['a failure of another meeting', WORKING, { type: 'failed', error: 'No.', meetingId: 'b' }, WORKING],
  ['a failure that is reported twice', FAILED, { type: 'failed', error: 'No.' }, { error: 'No.', recovery: ['retry'] }],
  ['the end of another meeting', WORKING, { type: 'finished', meetingId: 'b' }, WORKING],
  ['the end of its meeting', WORKING, { type: 'finished', meetingId: 'a' }, null],
  ['the start of a new capture', WORKING, { type: 'live', on: true }, WORKING],
  ['the end of a recorder that saved its meeting', WORKING, { type: 'live', on: false }, WORKING],
  [
    "the end of a recorder that couldn't save its meeting",
    { ...WORKING, meetingId: undefined },
    { type: 'live', on: false },
    null,
  ],
  ['the start of a new capture after a failure', FAILED, { type: 'live', on: true }, null],
])('shows the right card after %s', (_, card, action, next) => {
  const result = meetingProcessingReducer(card, action);
  if (next === null || next === card) expect(result).toBe(next);
  else expect(result).toMatchObject(next);
});

test('shows the title once there is one, and the progress from the first percent on', () => {
  expect(processingTitle('Meeting', { ...WORKING, title: 'Notes' }, t)).toBe('Title: generating…');
  expect(processingTitle('Weekly', { ...WORKING, title: ' Design review ' }, t)).toBe('Design review');
  expect(processingTitle('Project Atlas: weekly sync', null, t)).toBe('Project Atlas: weekly sync');
  expect(processingPhaseLabel('', t, 0)).toBe('Transcribing on this PC… 0%');
  expect(processingPhaseLabel('transcribe', t, null)).toBe('Enhancing transcript from recording…');
  expect(processingPhaseLabel('summary', t, 40)).toBe('Generating summary and title… 40%');
  expect(processingPhaseLabel('summary', t, 40, { summary: true, transcript: false })).toBe(
    'Summary and title may have to wait until the current recording ends.',
  );
  const waiting = { summary: true, transcript: true };
  expect(processingPhaseLabel('', t, 40, waiting)).toBe('Transcribing on this PC… 40%');
  expect(processingPhaseLabel('', t, null, waiting)).toBe('Transcription continues when the current recording ends.');
});
