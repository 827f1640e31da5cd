import { expect, test } from 'vitest';
import { parseLightNotes } from './read-reply';

const empty = { tldr: '', title: '', tags: [], decisions: [], actions: [], highlights: [], openQuestions: [] };

test.each([
  ['Okay, here it is:\n```json\n{"tldr":"We ship","title":7}\n```\nAnything else?', { tldr: 'We ship', title: '7' }],
  ['Sure! {"tldr":"We ship on Fri', { tldr: 'We ship on Fri' }],
  ['{"summary":["We ship.","We rest."]}', { tldr: 'We ship. We rest.' }],
  ['{"summary":"We ship."}', { tldr: 'We ship.' }],
  [
    '{"actions":["Call Omar",{"task":"Book a room","owner":null},3,null],"decisions":"none"}',
    { actions: [{ what: 'Call Omar' }, { what: 'Book a room', owner: '', due: '' }, { what: '3' }] },
  ],
  ['{"decisions":["We ship on Fri', null],
  ['{"name":"Omar"}', null],
  ['We ship on Friday.', null],
])('parses the reply %s', (reply, notes) => {
  expect(parseLightNotes({ text: reply })).toEqual(notes && { ...empty, ...notes });
});
