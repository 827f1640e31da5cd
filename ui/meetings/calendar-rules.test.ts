import { expect, test } from 'vitest';
import type { TextKey } from '../locale';
import { translate } from '../strings';
import { dayLabel, eventState, formatEventTimeRange, isJoinWindowOpen } from './calendar-rules';

const english = { t: (key: TextKey) => translate('en', key), locale: 'en' } as const;
const at = (time: string) => new Date(`2026-03-02T${time}`).getTime();

test.each([
  ['14:06:00', '13:59:59', 'upcoming', false],
  ['14:04:00', '14:00:00', 'soon', true],
  ['14:00:00', '14:45:00', 'live', true],
  ['14:00:00', '14:45:01', 'ended', false],
  ['', '14:00:00', 'unknown', false],
])('given an event that starts at %s, says at %s that it is %s', (start, now, state, joinable) => {
  const times = [start && `2026-03-02T${start}`, '2026-03-02T14:45:00', at(now)] as const;
  expect([eventState(...times), isJoinWindowOpen(...times)]).toEqual([state, joinable]);
});

test('lets the user join an all-day event from five minutes before its first day to the end of its last', () => {
  const joinable = (date: string) => isJoinWindowOpen('2026-03-02', '2026-03-04', new Date(date).getTime());
  expect(['2026-03-01T23:54:59', '2026-03-01T23:55', '2026-03-03T23:59:59', '2026-03-04T00:00'].map(joinable)).toEqual([
    false,
    true,
    true,
    false,
  ]);
  expect(eventState('2026-03-02', '2026-03-02', at('23:00'))).toBe('live');
  expect(formatEventTimeRange('2026-03-02', '2026-03-03', english)).toBe('All day');
});

test('leaves out the unknown times of an event', () => {
  const [start, end] = ['2026-03-02T14:00:00', '2026-03-02T14:45:00'];
  const range = formatEventTimeRange(start, end, english);
  const from = formatEventTimeRange(start, '', english);
  expect(range.startsWith(`${from} - `)).toBe(true);
  expect([formatEventTimeRange(start, start, english), formatEventTimeRange('later', end, english)]).toEqual([
    from,
    '',
  ]);
});

test.each([
  ['2026-03-01', 'Today'],
  ['2026-02-28', 'Yesterday'],
  ['2026-03-02', 'Tomorrow'],
  ['2026-02-02', 'Mon, Feb 2'],
  ['2025-02-03', 'Mon, Feb 3, 2025'],
  ['someday', 'someday'],
])('calls the day %s "%s"', (key, label) => {
  expect(dayLabel(key, '2026-03-01', english)).toBe(label);
});
