import { expect, test, vi } from 'vitest';
import type { ChatMessage } from '../prompt-rules';
import { type ChunkedRequest, summariseInChunks } from './summarise-in-chunks';

const notes = (given: object) =>
  JSON.stringify({ actions: [], decisions: [], summary: [], title: '', tags: [], ...given });
const speech = (words: number) =>
  Array.from({ length: words / 10 }, (_, i) => `${'word '.repeat(9)}number${i}.`).join(' ');

/** Returns a model that gives scripted replies, and a list of what it was asked. */
function scripted(
  reply: (system: string, user: string) => string,
  countTokens = async (text: string) => text.length / 5,
) {
  const asked: string[] = [];
  const runner = Object.assign(
    async ([system, user]: readonly ChatMessage[]) => {
      const rules = system?.content ?? '';
      asked.push(/mini summary|mini summaries.*10 bullets|mini summaries|JSON only|concise/.exec(rules)?.[0] ?? '?');
      return reply(rules, user?.content ?? '');
    },
    { sequences: 2, countTokens },
  ) satisfies ChunkedRequest['runner'];
  return { runner, asked };
}

const WHOLE = notes({
  summary: ['They planned the launch of the new product.'],
  decisions: ['Ship on Friday'],
  actions: [{ owner: 'Dana', task: 'Dana will send the budget' }],
  title: 'Launch plans!!',
  tags: ['launch', 'meeting'],
});

test('summarises a short transcript in one call, whatever the form of the answer', async () => {
  const { runner, asked } = scripted(() => WHOLE);
  const summary = await summariseInChunks({ transcript: `Dana: ${speech(400)}`, runner });
  expect(summary).toEqual({
    summary: `## Summary

- They planned the launch of the new product.

## Decisions

- Ship on Friday.

## Action items

- Dana will send the budget.
`,
    title: 'Launch plans',
    tags: ['launch'],
    chunks: 1,
  });
  expect(asked).toEqual(['concise']);

  const free = scripted((rules) =>
    rules.includes('JSON only') ? 'Sure: {"title": "Bank"}' : 'Dana will call the bank',
  );
  const { title, summary: text } = await summariseInChunks({ transcript: 'Hello.', runner: free.runner });
  expect([title, text]).toEqual(['Bank', expect.stringContaining('Dana will call the bank\n\n## Decisions')]);
});

test('summarises a long transcript in pieces, and repeats no call after a restart', async () => {
  const saved = new Map<string, string>();
  const checkpoint = { get: (key: string) => saved.get(key), set: (key: string, text: string) => saved.set(key, text) };
  const steps: number[] = [];
  let broken = true;
  const reply = (rules: string, user: string) => {
    if (rules.includes('one set of notes') && broken) throw new Error('The power is gone.');
    return rules.includes('mini summary') ? notes({ summary: [`It went on with ${user.split('number')[1]}`] }) : WHOLE;
  };
  const model = scripted(reply, () => Promise.reject(new Error('Nothing can count here.')));
  const request = { transcript: speech(4300), runner: model.runner, checkpoint, meta: { attendees: ['Dana'] } };
  const onProgress = (fraction: number) => steps.push(fraction);
  await expect(summariseInChunks(request)).rejects.toThrow('The power is gone.');
  broken = false;
  model.asked.length = 0;
  expect(await summariseInChunks({ ...request, onProgress })).toMatchObject({ chunks: 10, title: 'Launch plans' });
  expect(model.asked).toEqual(['mini summaries']);
  expect([...saved.keys()].map((key) => key.split(':')[0]).join(' ')).toBe(`${'chunk '.repeat(10)}stitch stitch final`);
  expect([steps.at(-1), steps.toSorted((a, b) => a - b)]).toEqual([1, steps]);
});

test('falls back to pieces if a single call for a lot of speech returns too little', async () => {
  const { runner, asked } = scripted((rules) =>
    rules.includes('concise') ? notes({ summary: ['They talked.'] }) : WHOLE,
  );
  expect(await summariseInChunks({ transcript: speech(1200), runner })).toMatchObject({
    chunks: 3,
    fallback: 'chunked',
  });
  expect(asked).toEqual(['concise', 'mini summary', 'mini summary', 'mini summary', 'mini summaries']);
  // A full disk doesn't matter.
  vi.spyOn(console, 'warn').mockReturnValue();
  const set = () => Promise.reject(new Error('no space left on device'));
  const checkpoint = { get: () => undefined, set };
  expect(await summariseInChunks({ transcript: speech(450), runner, checkpoint })).toMatchObject({ chunks: 1 });
});

test('passes instructions, request and people to the model', async () => {
  let prompt = '';
  const { runner } = scripted((rules, user) => {
    prompt = `${rules}\n---\n${user}`;
    return WHOLE;
  });
  const meta = {
    orgInstructions: 'Write in verse.',
    revisionRequest: 'Shorter',
    attendees: ['Dana', ' Dana ', 'Omar'],
    knownTags: ['launch'],
  };
  await summariseInChunks({ transcript: 'Hello.', runner, meta });
  expect(prompt).toMatch(/^Write in verse\.\n\nYou write .* "Shorter" Text only: /);
  expect(prompt).toContain(
    '---\nTitle: Recording\n\nPeople in this meeting: Dana, Omar\n\nExisting tags (reuse these when they fit): launch\n\nTranscript part:\nHello.',
  );
});
