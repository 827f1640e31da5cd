import { expect, test } from 'vitest';
import { topicTags } from './tag-quality';

test('removes meaningless tags, and spells the others like the user does, or else like the model', () => {
  const filler = [
    'Great',
    'catch-up notes',
    '2024',
    'Quickly',
    'Monthly',
    'Joyful',
    'product launch plan review',
    'json',
  ];
  expect(
    topicTags([...filler, 'iOS release', '["Pricing  Page"]', 'API', '#APIs', 'pricing page', 'notes'], ['Notes']),
  ).toEqual(['iOS release', 'pricing page', 'API', 'APIs', 'Notes']);
  const topics = ['supply', 'assembly', 'family', 'great barrier reef'];
  expect(topicTags(topics)).toEqual(topics);
  expect(topicTags(['a1', 'b1', 'c1', 'd1', 'e1', 'f1'])).toHaveLength(5);
});
