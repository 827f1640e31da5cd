import { expect, test } from 'vitest';
import { expectedAttendees, implausibleSpeakerCount, type SpeakerHints, sherpaNumClusters } from './speaker-count';

const names = (count: number) => Array.from({ length: count }, (_, index) => `Person ${index}`);

test.each<[string, SpeakerHints, fixed: number | undefined, mostBelieved: number]>([
  ['nothing is known', {}, 2, 8],
  ['three attend', { title: 'Weekly sync', meta: { attendees: names(3) } }, undefined, 8],
  ['five attend', { meta: { attendees: names(5) } }, undefined, 10],
  ['one attends', { meta: { attendees: names(1) } }, undefined, 8],
  ['two are counted', { meta: { attendees: [], participantCount: 2 } }, 2, 8],
  ['the title names a call', { title: ' Call  with Dana', meta: { attendees: names(5) } }, 2, 10],
  ['the file does', { mediaPath: '/media/CALL_with_dana.webm', meta: { attendees: names(5) } }, 2, 10],
  ['the number is given', { numClusters: 4, title: 'Call with Dana' }, 4, 8],
])('when %s', (_, hints, fixed, mostBelieved) => {
  expect(sherpaNumClusters(hints)).toBe(fixed);
  const expected = expectedAttendees(hints);
  expect([mostBelieved, mostBelieved + 1].map((found) => implausibleSpeakerCount(found, expected))).toEqual([
    false,
    true,
  ]);
});
