import { expect, test } from 'vitest';
import { mergeChunkPartials } from './lite-merge-programmatic';
import { NO_DATE } from './resolve-relative-due';
import { analyseTranscript } from './rules-transcript';

const meta = { startedAt: new Date(2025, 11, 10, 9), attendees: ['Dana Reyes', 'Omar'] };

test('only people of the meeting own tasks, and a task is listed once', () => {
  const slides = 'Send the slides to finance';
  const partials = [
    {
      actions: [
        { what: slides, owner: 'dana reyes', due: 'Friday' },
        { what: 'Book the room', owner: 'We', due: 'soon' },
        { what: 'Call the bank', owner: 'Priya' },
      ],
    },
    {
      actions: [
        { what: `${slides} today`, owner: 'Dana Reyes' },
        { task: `${slides} tomorrow`, owner: 'Omar' },
        { what: 'book the room!', owner: 'Omar' },
      ],
    },
  ];
  expect(mergeChunkPartials(partials, meta).actions).toEqual([
    { what: slides, owner: 'Dana Reyes', due: '2025-12-12' },
    { what: 'Book the room', owner: 'Unassigned', due: NO_DATE },
    { what: `${slides} tomorrow`, owner: 'Omar', due: '2025-12-11' },
  ]);
  expect(mergeChunkPartials(partials, {}).actions.map(({ owner }) => owner)).toEqual(['Unassigned']);
});

test('lists keep the first of what is alike, up to their limits', () => {
  const topics = Array.from({ length: 20 }, (_, i) => `topic${i}`);
  const partials = [
    { decisions: ['Ship on Friday.', ...topics], highlights: ['…', '!?', ...topics], tags: ['a', 'b'] },
    { decisions: ['ship on friday'], openQuestions: ['Who signs off?'], tags: ['b', 'c', 'd', 'e', 'f'] },
  ];
  const hints = analyseTranscript('Decision: we sell the old van.\nWho signs it off?\nWhere do we meet?', meta);
  const merged = mergeChunkPartials(partials, meta, hints);
  expect(merged.decisions).toEqual(['Ship on Friday.', ...topics.slice(0, 11)]);
  expect(merged.highlights).toEqual(['…', ...topics.slice(0, 9)]);
  expect(merged.openQuestions).toEqual(['Who signs off?', 'Where do we meet?']);
  expect(merged.tags).toEqual(['a', 'b', 'c', 'd', 'e']);
  expect(mergeChunkPartials([], meta, hints).decisions).toEqual(['we sell the old van.']);
});

test('notes of a long meeting tell of all of it, in its order', () => {
  const told = (part: number) => Array.from({ length: 6 }, (_, i) => `part${part} item${i}`);
  const partials = [0, 1, 2, 3].map((part) => ({
    highlights: told(part),
    actions: told(part).map((what) => ({ what, owner: 'Omar' })),
  }));
  const { highlights, actions } = mergeChunkPartials(partials, meta);
  const first = (count: number, part: number) => told(part).slice(0, count);
  expect(highlights).toEqual([...first(3, 0), ...first(3, 1), ...first(2, 2), ...first(2, 3)]);
  expect(actions.map(({ what }) => what)).toEqual([0, 1, 2, 3].flatMap((part) => first(4, part)));
});
