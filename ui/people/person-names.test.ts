import { expect, test } from 'vitest';
import { replaceSelfSpeaker } from './person-names';

test('replaces "You: " with the user’s name at the start of a paragraph, and nowhere else', () => {
  const text = 'You: Hello.\n\nTom: You: me?\nYou: inside\n\nYour: turn\n\nYou: Bye.';
  expect(replaceSelfSpeaker(text, 'Amira $1')).toBe(
    'Amira $1: Hello.\n\nTom: You: me?\nYou: inside\n\nYour: turn\n\nAmira $1: Bye.',
  );
});
