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

test('each note is sent at once, and one that nobody takes is not shown as if it were kept', async () => {
  const { notes, kept, shown } = start(async (text) => !text.endsWith('!'));
  expect(await Promise.all([notes.write('Plan'), notes.write('Plan B')])).toEqual([true, true]);
  expect(kept.mock.calls).toEqual([['Plan'], ['Plan B']]);
  expect(await notes.write('Plan B!')).toBe(false);
  expect(shown()).toBe('Plan B');
});

test.each([
  ['nothing added since', 'Plan', 'Plan\n![0:04](shot)', 'Plan\n![0:04](shot)'],
  ['more added since', 'Plan B', 'Plan\n![0:04](shot)', 'Plan B\n![0:04](shot)'],
  ['all deleted since', '', 'Plan\n![0:04](shot)', '\n![0:04](shot)'],
  ['a stale copy', 'Plan B', 'Plan', 'Plan B'],
])('a screenshot arrives with %s', async (_, written, arrived, expected) => {
  const { notes, kept, shown } = start();
  await notes.write('Plan');
  // The main process has sent its copy before it heard of this one.
  if (written !== 'Plan') void notes.write(written);
  notes.arrive(arrived);
  expect(shown()).toBe(expected);
  // What the main process has in the end is what the user sees.
  expect(expected === arrived ? arrived : kept.mock.lastCall?.[0]).toBe(expected);
});
