import { expect, test } from 'vitest';
import { createLatestSaver } from './latest-saver';

test('quick changes build on each other, and a failure brings back what was saved last', async () => {
  const answers: ((works: boolean) => void)[] = [];
  const sent: string[] = [];
  let shown = '';
  const list = createLatestSaver('a', {
    show: (value) => {
      shown = value;
    },
    save: (value) => {
      sent.push(value);
      return new Promise((resolve, reject) => answers.push((works) => (works ? resolve(null) : reject(new Error()))));
    },
  });
  const answer = async (works: boolean) => {
    answers.shift()?.(works);
    await new Promise((later) => setTimeout(later));
  };
  list.change(`${list.current()}b`);
  list.change(`${list.current()}c`);
  list.change(`${list.current()}d`);
  list.arrive('read before all this');
  expect(shown).toBe('abcd');
  await answer(false); // a newer save waits, which may still work
  expect(shown).toBe('abcd');
  await answer(true);
  expect(sent).toEqual(['ab', 'abcd']);

  list.change('lost');
  await answer(false);
  expect(shown).toBe('abcd');
  list.arrive('from elsewhere');
  expect(list.current()).toBe('from elsewhere');
});
