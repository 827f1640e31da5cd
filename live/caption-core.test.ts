import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCaptionCore } from './caption-core';
import type { EngineEvent } from './caption-engine';
import { withNewWords } from './caption-lines';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function core() {
  const events: EngineEvent[] = [];
  return {
    events,
    ...createCaptionCore({ timing: { commitMs: 700, speechTailMs: 650 }, onEvent: (e) => events.push(e) }),
  };
}

test('shows a phrase when it stops changing, and settles it when the speaker is silent', () => {
  const { events, getState, applyPartial, scheduleStabilityCommit } = core();
  for (const [text, ms] of [
    ['We', 0],
    ['We will', 300],
    ['We will ship', 300],
    ['We will ship it.', 200],
  ] as const) {
    vi.advanceTimersByTime(ms);
    applyPartial(text, 4000);
    scheduleStabilityCommit(Date.now());
  }
  vi.advanceTimersByTime(99);
  expect(events).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(events).toEqual([{ type: 'partial', text: 'We will ship it.', offsetMs: 4000 }]);
  vi.advanceTimersByTime(600);
  expect(events.at(-1)).toEqual({ type: 'final', text: 'We will ship it.', offsetMs: 4000 });
  expect(getState()).toMatchObject({
    segments: [{ startMs: 4000, endMs: 4500, text: 'We will ship it.' }],
    committedProse: '[0:04] We will ship it.',
    partial: [],
    caption: '[0:04] We will ship it.',
  });
});

test('settles whole sentences that begin like earlier ones, but not a single word', () => {
  const { getState, applyPartial, commitOpenPhrase } = core();
  const said = [
    'We will ship the beta on Friday.',
    'The budget for the next quarter is approved by everyone who was asked.',
    'Not the beta.',
    'We will not ship it.',
    'Yes.',
  ];
  for (const [i, text] of said.entries()) {
    applyPartial(text, i * 20_000);
    commitOpenPhrase();
  }
  expect(getState().committedLines.map((line) => line.replace(/^\S+ /, ''))).toEqual(said.slice(0, -1));
  expect(getState().partial).toMatchObject([{ text: 'Yes.' }]);
});

test('keeps new words on the line where they first appeared', () => {
  const { getState, setOpenPhrase, commitOpenPhrase } = core();
  const said = [
    [0, 'We will ship it on', 'We will ship it on Friday.', '[0:00] We will ship it on Friday.'],
    [4000, 'Sounds', 'Sounds good.', '[0:04] Sounds good.'],
    [8000, 'The', 'the budget for the office is not', '[0:08] the budget for the office is not'],
    [12_000, 'Yet', 'yet approved.', '[0:08] the budget for the office is not yet approved.'],
  ] as const;
  for (const [startMs, first, then, line] of said) {
    const shown = [first, then].map((text) => {
      setOpenPhrase({ text, startMs, endMs: startMs + 900 });
      return withNewWords(getState().committedLines, text, startMs);
    });
    commitOpenPhrase();
    expect(shown[0]).toHaveLength(getState().committedLines.length);
    expect([shown[1]?.at(-1), getState().committedLines.at(-1)]).toEqual([line, line]);
  }
});

test('settles the finished sentences of a phrase that is too long for a line', () => {
  const { events, getState, applyPartial } = core();
  const sentence = (word: string) => `${`${word} `.repeat(12)}and so on it goes for a while.`;
  const [one, two, three] = ['first', 'second', 'third'].map(sentence);
  applyPartial([one, two, three].join(' '), 1000);
  expect(events).toMatchObject([{ type: 'final', text: one }, { text: two }]);
  expect(getState()).toMatchObject({ committedLines: [`[0:01] ${one}`, `[0:01] ${two}`], phraseBest: three });
});

test('reads no more text for a caption after three hours than at the start', () => {
  const { getState, applyPartial, commitOpenPhrase } = core();
  const toLowerCase = String.prototype.toLowerCase;
  let read = 0;
  vi.spyOn(String.prototype, 'toLowerCase').mockImplementation(function (this: string) {
    read += this.length;
    return toLowerCase.call(this);
  });
  const charactersReadFor = (from: number, to: number) => {
    read = 0;
    for (let i = from; i < to; i += 1) {
      applyPartial(`Point ${i} of ${i * 7} is about the ${i % 9} offices in town ${i}.`, i * 4000);
      commitOpenPhrase();
    }
    return read / (to - from);
  };
  const atFirst = charactersReadFor(10, 20);
  charactersReadFor(20, 2700);
  expect(charactersReadFor(2700, 2710)).toBeLessThan(2 * atFirst);
  expect(getState().committedLines).toHaveLength(2700);
});
