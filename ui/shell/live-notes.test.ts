import { expect, test, vi } from 'vitest';
import { createLiveNotes } from './live-notes';

function start(save = async (_: string) => true) {
  const kept = vi.fn(save);
  let shown = '';
  const show = (notes: string) => {
    shown = notes;
  };
  return { notes: createLiveNotes({ save: kept, show }), kept, shown: () => shown };
}

test('sends each note at once, and takes back one that the main process refuses', async () => {
  const { notes, kept, shown } = start(async (text) => !text.endsWith('!'));
  expect(await Promise.all([notes.write('Plan'), notes.write('Plan B')])).toEqual([true, true]);
  expect(kept.mock.calls).toEqual([['Plan'], ['Plan B']]);
  expect(await notes.write('Plan B!')).toBe(false);
  expect(shown()).toBe('Plan B');
});

test.each([
  ['that have not changed', 'Plan', 'Plan\n![0:04](shot)', 'Plan\n![0:04](shot)'],
  ['to which the user has added something', 'Plan B', 'Plan\n![0:04](shot)', 'Plan B\n![0:04](shot)'],
  ['that the user has deleted', '', 'Plan\n![0:04](shot)', '\n![0:04](shot)'],
  ['unless an outdated copy arrives without it', 'Plan B', 'Plan', 'Plan B'],
])('adds a screenshot to notes %s', async (_, written, arrived, expected) => {
  const { notes, kept, shown } = start();
  await notes.write('Plan');
  // The main process has sent its notes before it received this change.
  if (written !== 'Plan') void notes.write(written);
  notes.arrive(arrived);
  expect(shown()).toBe(expected);
  // In the end, the main process has the notes that the user sees.
  expect(expected === arrived ? arrived : kept.mock.lastCall?.[0]).toBe(expected);
});
