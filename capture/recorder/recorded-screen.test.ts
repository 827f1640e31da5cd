import { afterEach, expect, test, vi } from 'vitest';
import type { CaptureSource, Display } from '../../platform';
import { type RecordedScreen, watchRecordedScreen } from './recorded-screen';

afterEach(() => vi.useRealTimers());

const SCREEN: CaptureSource = { id: 'screen:2', kind: 'screen', title: 'Screen 2', displayId: '2' };

/** The ids of the displays after each change, and the seconds until the next change. */
type Changes = [ids: string, seconds: number][];

test.each<[string, Changes, RecordedScreen[], Partial<CaptureSource>?, pausedForSeconds?: number]>([
  ['another screen is disconnected', [['2', 20]], []],
  [
    'it is disconnected for a moment',
    [
      ['1', 5],
      ['12', 20],
    ],
    ['away', 'there'],
  ],
  [
    'it is disconnected while other screens still change',
    [
      ['1', 5],
      ['13', 5],
    ],
    ['away', 'gone'],
  ],
  [
    'it comes back late, and is then disconnected for a moment',
    [
      ['1', 20],
      ['12', 20],
      ['1', 5],
      ['12', 20],
    ],
    ['away', 'gone', 'there', 'away', 'there'],
  ],
  [
    'it is disconnected during a pause',
    [
      ['1', 600],
      ['12', 20],
    ],
    ['away', 'there'],
    {},
    600,
  ],
  [
    'it is only connected again some seconds after a pause',
    [
      ['1', 606],
      ['12', 20],
    ],
    ['away', 'there'],
    {},
    600,
  ],
  ['it is still disconnected after a pause', [['1', 620]], ['away', 'gone'], {}, 600],
  ['only a window on it is recorded', [['1', 20]], [], { id: 'window:7', kind: 'window' }],
  [
    'the desktop has chosen it, and its number is unknown',
    [['1', 20]],
    [],
    { id: 'screen:shared', displayId: undefined, desktopAsks: true },
  ],
])('reports whether the recorded screen is there when %s', (_name, changes, expected, source, pausedForSeconds = 0) => {
  vi.useFakeTimers();
  const pauseEnds = Date.now() + pausedForSeconds * 1_000;
  let ids = '12';
  let changed = () => {};
  const displays = {
    all: () => [...ids].map((id) => ({ id }) as Display),
    onChange(listener: () => void) {
      changed = listener;
      return () => {};
    },
  };
  const told: RecordedScreen[] = [];
  const isPaused = () => Date.now() < pauseEnds;
  const end = watchRecordedScreen({ ...SCREEN, ...source }, displays, (screen) => told.push(screen), isPaused);
  for (const [now, seconds] of changes) {
    ids = now;
    changed();
    vi.advanceTimersByTime(seconds * 1_000);
  }
  expect(told).toEqual(expected);
  end();
});
