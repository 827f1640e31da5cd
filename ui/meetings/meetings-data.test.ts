import { expect, test } from 'vitest';
import { createMeetingsLoader, type MeetingsPageData } from './meetings-data';

const data = (name: string) => ({ past: [{ id: name }] }) as unknown as MeetingsPageData;

test('an older load neither replaces newer data nor answers with its own once they are there', async () => {
  const answers: ((value: MeetingsPageData) => void)[] = [];
  const loader = createMeetingsLoader(() => new Promise((resolve) => answers.push(resolve)));
  const first = loader.load();
  expect(loader.load()).toBe(first);
  const forced = loader.load(true);
  answers[1]?.(data('new'));
  expect(await forced).toEqual(data('new'));
  answers[0]?.(data('old'));
  expect(await first).toEqual(data('new'));
  expect(await loader.load()).toEqual(data('new'));
  expect(answers).toHaveLength(2);
});

test('after a failed load the next one asks again', async () => {
  let fails = true;
  const loader = createMeetingsLoader(async () => {
    if (fails) throw new Error('No catalogue.');
    return data('here');
  });
  await expect(loader.load()).rejects.toThrow('No catalogue.');
  fails = false;
  expect(await loader.load()).toEqual(data('here'));
});
