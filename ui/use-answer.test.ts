import { expect, test } from 'vitest';
import { createRequestTracker } from './use-answer';

const CASES: [happens: string, shown: string, meanwhile: string][] = [
  ['ask a, ask b, answer a, answer b', 'b', 'a b'],
  ['ask a, ask b, answer b, answer a', 'b', 'b'],
  ['ask a, step, answer a', '', ''],
  ['ask a, step, ask b, answer a, answer b', 'b', 'b'],
  ['ask a, refuse a', 'no a', 'no a'],
  ['ask a, ask b, refuse a, answer b', 'b', 'b'],
  ['ask a, ask b, refuse b, answer a', 'no b', 'no b a'],
  ['ask a, step, refuse a', '', ''],
];

test.each(CASES)('%s: shows "%s", and "%s" with the option "meanwhile"', async (happens, ...expected) => {
  const shown = [false, true].map(async (meanwhile) => {
    const questions = createRequestTracker({ meanwhile });
    const open = new Map<string, Record<string, (name: string) => void>>();
    const seen: string[] = [];
    for (const [what, name] of happens.split(', ').map((event) => event.split(' ') as [string, string])) {
      const asked = () => new Promise<string>((answer, refuse) => open.set(name, { answer, refuse }));
      if (what === 'step') questions.ignorePending();
      else if (what !== 'ask') open.get(name)?.[what]?.(name);
      else
        void questions.ask(
          asked(),
          (answer) => seen.push(answer),
          (reason) => seen.push(`no ${reason}`),
        );
      await new Promise(setImmediate);
    }
    return seen.join(' ');
  });
  expect(await Promise.all(shown)).toEqual(expected);
});
