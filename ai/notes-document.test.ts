import { describe, expect, test } from 'vitest';
import { markLocal } from './local-tag';
import {
  appendCaptureNote,
  appendUserNote,
  buildNotes,
  captureSummaryText,
  captureUserNotes,
  cleanSummaryItems,
  hasSummarySections,
  isRevisableNote,
  isScreenshotOnlyNote,
  LIVE_NOTES_HEADING,
  mergeRecordedNotes,
  parseSummarySections,
  parseUserNotes,
  replaceCaptureSummary,
  replaceSummaryKeepHeader,
  resolveNoteLinks,
  rewriteNoteImageLinks,
  seedNotes,
  setNotePinned,
  splitActionItems,
  visibleUserNotes,
} from './notes-document';

const NINE = '2026-03-04T09:00:00.000Z';
const TEN = '2026-03-04T10:00:00.000Z';

const CAPTURE = `# Release demo
When: 4 March

## Summary
- The page is ready.

## Your notes during recording

<!-- note:${NINE} -->
Ask legal.
`;

describe('a summary', () => {
  test('is divided into sections, however their headings are written', () => {
    const text =
      'Intro\r\n## EXECUTIVE SUMMARY \r\n- 1. Shipped\n\n## Key decisions made\n* None recorded.\n## Highlights\n- Camera optional\n### Note\n## Open questions for Ann\n(none detected)\n- When?';
    expect(parseSummarySections(text)).toEqual({
      intro: 'Intro',
      summary: ['Shipped'],
      decisions: ['Camera optional', '**Note**'],
      actions: [],
      highlights: [],
      openQuestions: ['When?'],
    });
  });

  test.each([
    ['## Discussion highlights\n- a\n## Open questions\n- b', false],
    ['### Summary\n- a', true],
    ['##\nsummary', false],
  ])('%j has sections to show: %s', (text, shown) => {
    expect(hasSummarySections(text)).toBe(shown);
  });

  test.each([
    [
      '## Summary\n\nWe ship.\n\n## Action items\n- Ann: test it\n- None noted.\n\n## Open questions\n- When?',
      ['Ann: test it'],
    ],
    ['## Summary\n\nWe ship.\n\n\n## Open questions\n- When?', []],
  ])('can be separated from its tasks: %j', (text, actions) => {
    const brief = '## Summary\n\nWe ship.\n\n## Open questions\n- When?';
    const split = splitActionItems(text);
    expect([split.brief.replace(/\n{3,}/g, '\n\n'), split.actions]).toEqual([brief, actions]);
  });

  test('has items without their bullets and numbers', () => {
    const nothing = ['None noted', '', '- None.', 'N/A', '---', '_None_', '- No formal decisions were made.'];
    expect(cleanSummaryItems(['- 2. a', '* b', '• c', 'No tasks for Ann', ...nothing])).toEqual([
      'a',
      'b',
      'c',
      'No tasks for Ann',
    ]);
  });

  test('is replaced below its header, without changing the notes of a capture', () => {
    const tail = CAPTURE.slice(CAPTURE.indexOf('## Your notes'));
    expect(replaceCaptureSummary(CAPTURE, ' New. ')).toBe(`# Release demo\nWhen: 4 March\n\nNew.\n\n${tail}`);
    expect(replaceCaptureSummary(CAPTURE, '')).toBe(`# Release demo\nWhen: 4 March\n\n${tail}`);
    expect(captureSummaryText(CAPTURE)).toBe('## Summary\n- The page is ready.');
    expect(replaceSummaryKeepHeader('Old', '')).toBe('');
  });

  test.each([
    ['# Launch\nWe ship.\nWhen: Monday\n# Then\nRest.', '## Launch\nWe ship.\nWhen: Monday\n## Then\nRest.'],
    ['When: Monday at nine\nJoin: the party\n\nWe ship.', '- When: Monday at nine\n- Join: the party\nWe ship.'],
  ])('keeps every line that somebody types: %j', (typed, shown) => {
    for (const before of ['', CAPTURE]) {
      const once = replaceCaptureSummary(before, typed);
      expect(captureSummaryText(once)).toBe(shown);
      expect(replaceCaptureSummary(once, captureSummaryText(once))).toBe(once);
    }
  });
});

describe('the notes of the user', () => {
  test('start an empty capture document', () => {
    const text = appendCaptureNote('', ' Hello\r\nthere ', NINE);
    expect(text).toBe(`## Your notes during recording\n\n<!-- note:${NINE} -->\nHello\nthere\n`);
    expect(appendCaptureNote(text, '  ')).toBe(text);
    expect(captureUserNotes(text)).toEqual([{ text: 'Hello\nthere', addedAt: NINE }]);
  });

  test('are the bullets of a new meeting until there is one with a time', () => {
    const seed = seedNotes({ title: '', startedAt: NINE, joinUrl: 'https://meet.example/a' });
    expect(parseUserNotes(seed)).toEqual([]);
    const day = new Date(2026, 2, 4).toLocaleString();
    expect(seedNotes({ startedAt: '2026-03-04' })).toContain(`When: ${day}`);
    const typed = seed.replace('- \n', '- Bring cake\n- \nWhen: later\n# Title\n');
    expect(parseUserNotes(typed)).toEqual([{ text: 'Bring cake', addedAt: null }]);
    expect(parseUserNotes(appendUserNote(typed, 'On time', TEN))).toEqual([{ text: 'On time', addedAt: TEN }]);
  });

  test('are read even if their markers are written differently', () => {
    const text = `${LIVE_NOTES_HEADING}\n- loose\n<!--note:2026-03-04T09:00:00Z pin-->\na\n<!-- note: someday -->\nb\n<!-- note:${TEN} -->\n\n`;
    expect(parseUserNotes(text)).toEqual([
      { text: 'loose', addedAt: null },
      { text: 'a', addedAt: NINE, pinned: true },
      { text: 'b', addedAt: null },
    ]);
  });

  test('are pinned by their time, and also by their text if several have the same time', () => {
    const one = appendUserNote('', 'first', NINE);
    const two = appendUserNote(one, 'second', NINE);
    const pinned = (text: string) => parseUserNotes(text).map((note) => Boolean(note.pinned));
    expect(pinned(setNotePinned(two, { text: 'second', addedAt: NINE }, true))).toEqual([false, true]);
    expect(setNotePinned(two, { text: 'shown otherwise', addedAt: NINE }, true)).toBe(two);
    expect(pinned(setNotePinned(one, { text: 'shown otherwise', addedAt: NINE }, true))).toEqual([true]);
    expect(setNotePinned(one, { text: 'first', addedAt: null }, true)).toBe(one);
    const twins = setNotePinned(appendUserNote(one, 'first', NINE), { text: 'first', addedAt: NINE }, true);
    expect(pinned(twins)).toEqual([true, false]);
    expect(setNotePinned(twins, { text: 'first', addedAt: NINE }, false)).toBe(appendUserNote(one, 'first', NINE));
  });

  test.each([
    ['![Snapshot 0:12](note-shots/a/note-001.jpg)', true, false],
    ['[📷 0:12] the chart', true, true],
    ['![plan (2).png](attachments/plan (2).png) ', false, false],
    ['![a](shots/a.jpg) and ![b](shots/b.jpg)', false, true],
    ['  ', false, false],
  ])('%j is only a screenshot: %s, and can change the summary: %s', (text, screenshot, revisable) => {
    expect([isScreenshotOnlyNote(text), isRevisableNote(text)]).toEqual([screenshot, revisable]);
  });

  test('are shown without screenshots for a meeting', () => {
    const notes = appendUserNote(appendUserNote('', '![Snapshot 0:01](note-shots/x/note-001.jpg)', NINE), 'b', TEN);
    expect(visibleUserNotes(notes).map(({ text }) => text)).toEqual(['b']);
  });

  test('are added only once to those that a meeting already has', () => {
    const typed = appendUserNote('', 'Call Ann', NINE).trim();
    const merged = mergeRecordedNotes('# Review\n', {}, typed);
    expect(merged).toBe(`# Review\n\n${LIVE_NOTES_HEADING}\n\n${typed}\n`);
    expect(mergeRecordedNotes(merged, {}, typed)).toBe(merged);
    expect(parseUserNotes(merged)).toEqual([{ text: 'Call Ann', addedAt: NINE }]);
    const later = mergeRecordedNotes(merged, {}, appendUserNote(LIVE_NOTES_HEADING, 'Ask Bo', TEN).split('\n\n')[1]);
    expect(parseUserNotes(later).map((note) => note.text)).toEqual(['Call Ann', 'Ask Bo']);
    const meta = { title: 'Review', startedAt: NINE };
    expect(mergeRecordedNotes(' ', meta, '')).toBe(seedNotes(meta));
    expect(buildNotes(meta, typed)).toContain(`## Notes\n\n-\n\n${LIVE_NOTES_HEADING}`);
  });
});

test('makes links to files beside a recording work, whatever the names of the files', () => {
  const folder = '/home/ann/Takes (old)/';
  const show = (text: string) => resolveNoteLinks(text, folder);
  const address = (path: string) => `murri://media/?path=%2Fhome%2Fann%2FTakes%20%28old%29%2F${path}`;
  expect(
    show('![a [1]](shots/a.jpg) [plan (2).pdf](attachments/plan (2).pdf), [site](https://a.example/shots/b)'),
  ).toBe(
    `![a [1]](${address('shots%2Fa.jpg')}) [plan (2).pdf](${address('attachments%2Fplan%20%282%29.pdf')}), [site](https://a.example/shots/b)`,
  );
  expect(rewriteNoteImageLinks('![a](shots/a(1.jpg)', () => '')).toBe('![a](shots/a(1.jpg)');
});

test("doesn't add a tag again that only differs in its spelling", () => {
  expect(markLocal([' Demo', 'demo', 'LOCAL'], true)).toEqual(['Demo', 'LOCAL']);
  expect(markLocal(['Demo'], true)).toEqual(['Demo', 'local']);
  expect(markLocal(['Demo', 'Local'], false)).toEqual(['Demo']);
});
