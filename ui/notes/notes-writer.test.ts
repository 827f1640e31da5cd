import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { editNotes } from './notes-writer';

test('edits at the same time all arrive, and a failed one stops no other', async () => {
  let stored = 'start';
  let failures = 1;
  const saves: string[] = [];
  const notes = {
    owner: 'recording a',
    read: async () => stored,
    save: async (text: string) => {
      await wait(1);
      if (text.includes('refused') && failures-- > 0) return null;
      saves.push(text);
      stored = text;
      return { id: 'a' };
    },
  };
  const add = (word: string) => editNotes(notes, (text) => `${text} ${word}`);
  const [first, refused, second, same] = await Promise.allSettled([
    add('one'),
    add('refused'),
    add('two'),
    editNotes(notes, (text) => `${text}\n`),
  ]);
  expect(first).toMatchObject({ value: { text: 'start one', view: { id: 'a' } } });
  expect(refused.status).toBe('rejected');
  expect(second).toMatchObject({ value: { text: 'start one two' } });
  expect(same).toMatchObject({ value: { text: 'start one two', view: null } });
  expect(saves).toHaveLength(2);
});
