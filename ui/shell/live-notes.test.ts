import { beforeEach, expect, test, vi } from 'vitest';
import { createLiveNotes } from './live-notes';

const save = vi.fn(async (_: string) => true);
let shown = '';
let hurry = false;
const start = () =>
  createLiveNotes({
    save,
    show: (notes) => {
      shown = notes;
    },
    inHurry: () => hurry,
  });

beforeEach(() => {
  vi.useFakeTimers();
  save.mockClear();
  hurry = false;
});

test('fast typing is saved once, the rest at the end of the capture', async () => {
  const notes = start();
  for (const text of ['H', 'He', 'Hello']) notes.type(text);
  await vi.advanceTimersByTimeAsync(349);
  expect(save).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  notes.type('Hello there');
  notes.end();
  hurry = true;
  notes.type('!');
  expect(save.mock.calls).toEqual([['Hello'], ['Hello there'], ['!']]);
});

test.each([
  ['nothing typed since', 'Plan', 'Plan\n![0:04](shot)', 'Plan\n![0:04](shot)'],
  ['more typed since', 'Plan B', 'Plan\n![0:04](shot)', 'Plan B\n![0:04](shot)'],
  ['all deleted since', '', 'Plan\n![0:04](shot)', '\n![0:04](shot)'],
  ['a stale copy', 'Plan B', 'Plan', 'Plan B'],
])('a screenshot arrives with %s', async (_, typed, arrived, expected) => {
  const notes = start();
  notes.type('Plan');
  await vi.advanceTimersByTimeAsync(400);
  if (typed !== 'Plan') notes.type(typed);
  notes.arrive(arrived);
  expect(shown).toBe(expected);
  await vi.advanceTimersByTimeAsync(400);
  // What the main process has in the end is what the user sees.
  expect(expected === arrived ? arrived : save.mock.lastCall?.[0]).toBe(expected);
});
