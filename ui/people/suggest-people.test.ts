import { expect, test } from 'vitest';
import { peopleForVoice, suggestPeople } from './suggest-people';

const bob = { name: 'Bob Ross', email: 'bob@acme.test', avatar: 'bob.png' };
const bo = { name: 'Bo Berg', email: 'bo@acme.test', avatar: 'bo.png' };

test('who names a voice is offered those who were there, then the other colleagues', () => {
  const people = peopleForVoice(['Boris Guest', 'Bo Berg'], [bob, bo]);
  expect(suggestPeople(people, 'bo', [])).toEqual([{ name: 'Boris Guest', email: '' }, bo, bob]);
});
