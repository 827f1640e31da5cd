import { getSchema, type JSONContent } from '@tiptap/core';
import { Slice } from '@tiptap/pm/model';
import StarterKit from '@tiptap/starter-kit';
import { expect, test } from 'vitest';
import { contentFromMarkdown, sliceMarkdown } from './editor-markdown';
import { foreignHost, noteBlocks, noteTokens, readNoteBlock, splitRemarks } from './note-text';

const schema = getSchema([StarterKit]);
const written = (content: JSONContent) => sliceMarkdown(new Slice(schema.nodeFromJSON(content).content, 0, 0));

test.each([
  [
    'blocks without blank lines between them',
    '# Title\n## Summary\n- a\n* b\nrest',
    '# Title\n\n## Summary\n\n- a\n- b  \n  rest',
  ],
  [
    'nested lists',
    '3. three\n   - inner\n\n   - more\n4. four\n\n- other',
    '3. three\n   - inner\n   - more\n4. four\n\n- other',
  ],
  [
    'characters without a meaning in Markdown',
    'snake_case C:\\_tmp 2 * 3 <b> &amp; #1 -5',
    'snake_case C:\\_tmp 2 * 3 <b> &amp; #1 -5',
  ],
  ['formats', '**bold**, *it*, `a*b` and [x](https://a.b/?c=d)', '**bold**, *it*, `a*b` and [x](https://a.b/?c=d)'],
  ['dates at the beginning of lines', '15. März\n20. April', '15. März\n\n20. April'],
  ['a picture', '![Shot (2)](note-shots/a.png)', '![Shot (2)](note-shots/a.png)'],
  ['line breaks', 'one\ntwo\n\nthree', 'one\ntwo\n\nthree'],
  [
    'line breaks in list items',
    '10. one  \n    two\n    - in  \n      side\n11. last',
    '10. one  \n    two\n    - in  \n      side\n11. last',
  ],
  ['empty bullets', '- \n- ', ''],
])('writes %s in the way in which notes are read', (_, markdown, expected) => {
  expect(written(contentFromMarkdown(markdown))).toBe(expected);
});

test('writes a line of a list item after the one before it if it would be read as another item or a heading', () => {
  const lines = ['Costs', '- 5', '# 6', '7. 8', '-9'];
  const content = lines.flatMap((text) => [{ type: 'hardBreak' }, { type: 'text', text }]);
  const item = { type: 'listItem', content: [{ type: 'paragraph', content }] };
  expect(written({ type: 'doc', content: [{ type: 'bulletList', content: [item] }] })).toBe(
    '- Costs - 5 # 6 7. 8  \n  -9',
  );
});

test('keeps only the format that a note can show if a text has two', () => {
  const text = (words: string, ...marks: string[]) => ({
    type: 'text',
    text: words,
    marks: marks.map((type) => ({ type })),
  });
  const content = [
    text('very ', 'bold'),
    text('big', 'bold', 'italic'),
    text(' a*b', 'italic'),
    text('2'),
    text('x', 'italic'),
  ];
  expect(written({ type: 'doc', content: [{ type: 'paragraph', content }] })).toBe('**very big** a*b2x');
});

test.each([
  ['5 * 3 * 2 is *a lot*', ['text 5 * 3 * 2 is ', 'italic a lot']],
  ['*Size*: 120*80*40 cm, a*b*c', ['italic Size', 'text : 120*80*40 cm, a*b*c']],
  ['**a** `**b**`', ['bold a', 'text  ', 'code **b**']],
  ['an ![x](murri://media/?path=a) here', ['text an ', 'image x', 'text  here']],
  ['![x](note-shots/a.png) [y](javascript:z)', ['text ![x](note-shots/a.png) [y](javascript:z)']],
])('splits a line of a note into pieces: %s', (line, pieces) => {
  expect(noteTokens(line).map(({ kind, text }) => `${kind} ${text}`)).toEqual(pieces);
});

test.each([
  ['![x](note-shots/a.png)', { kind: 'image', target: 'note-shots/a.png' }],
  ['### Next', { kind: 'heading', level: 3, text: 'Next' }],
  ['7. a\n9. b', { kind: 'numbers', lines: ['a', 'b'], numbers: [7, 9] }],
  ['1. a\n   1. b\n2. c', { kind: 'numbers', lines: ['a', 'b', 'c'], numbers: [] }],
  ['- a\nb', { kind: 'paragraph', lines: ['- a', 'b'] }],
  ['- a\n  b', { kind: 'paragraph', lines: ['- a', 'b'] }],
  ['- a  \n  b\n- c  \n  - d', { kind: 'bullets', lines: ['a\vb', 'c', 'd'] }],
  ['## a\nb', { kind: 'paragraph', lines: ['## a', 'b'] }],
])('recognises a block of a note: %s', (block, expected) => {
  expect(readNoteBlock(block)).toMatchObject(expected);
});

test('recognises a heading without a blank line below it, as AI models write it', () => {
  const blocks = noteBlocks('## Zusammenfassung\nWir liefern.\n### Offen\n- Preis\n- Ort').map(readNoteBlock);
  expect(blocks.map(({ kind }) => kind)).toEqual(['heading', 'paragraph', 'heading', 'bullets']);
});

test("separates Tavlo's remark below a quick summary from the last section", () => {
  const summary = '## Action items\n\n- Dana: Send _it_\n\n__Soon__';
  const remark = 'Summary pending: the AI summary did not finish.';
  expect(splitRemarks(`${summary}\n\n_${remark}_\n`)).toEqual({ text: summary, remarks: [remark] });
});

test.each([
  ['https://spy.example/?q=notes', 'spy.example'],
  ['\u0001https://spy.example/a.png', 'spy.example'],
  ['//spy.example/a.png', 'spy.example'],
  ['ht\ttps:/spy.example', 'spy.example'],
  ['murri://media/?path=%2Fa.png', ''],
  ['data:image/png;base64,AA', ''],
  ['note-shots/a.png', ''],
  ['http://[', ''],
])('says whether the picture %j comes from another host: "%s"', (target, host) => {
  expect(foreignHost(target, 'http://tavlo.localhost/#/meetings')).toBe(host);
});
