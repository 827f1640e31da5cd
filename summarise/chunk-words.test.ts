import { expect, test } from 'vitest';
import { chunkWords } from './chunk-words';

const words = (from: number, to: number) => Array.from({ length: to - from }, (_, i) => `w${from + i}`).join(' ');

test('splits a text between sentences, and begins each piece with the end of the one before', () => {
  const text = 'One two three. Four five!\r\n\nSix seven? Eight nine ten eleven. Twelve.';
  expect(chunkWords(text, { size: 8, overlap: 9 })).toEqual([
    'One two three.\nFour five!\nSix seven?',
    'Six seven?\nEight nine ten eleven.\nTwelve.',
  ]);
  expect(chunkWords(text, { size: 5, overlap: 0 })).toEqual([
    'One two three.\nFour five!',
    'Six seven?',
    'Eight nine ten eleven.\nTwelve.',
  ]);
  expect(chunkWords(' \n')).toEqual([]);
});

test('begins a piece with the name of the speaker if it starts in the middle of a turn', () => {
  const said = '[0:07] Dana Reyes: I was away. I will send the deck. And then I rest.';
  expect(chunkWords(said, { size: 8, overlap: 0 })).toEqual([
    '[0:07] Dana Reyes: I was away.',
    '[0:07] Dana Reyes: I will send the deck.',
    '[0:07] Dana Reyes: And then I rest.',
  ]);
});

test('splits a sentence that is longer than a piece', () => {
  expect(chunkWords(words(0, 700))).toEqual([words(0, 500), `${words(450, 500)}\n${words(500, 700)}`]);
});
