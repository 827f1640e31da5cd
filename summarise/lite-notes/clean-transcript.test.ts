import { expect, test } from 'vitest';
import { collapseLoopedSpeech } from '../../speech/looped-speech';
import { preCleanTranscript } from './clean-transcript';

test('removes repetitions, and joins consecutive lines of the same person', async () => {
  const transcript = [
    '[0:01] Dana Reyes: We ship it on Friday.',
    '[0:04] Dana Reyes: Is that right?',
    '[0:06] Ömer: Yes.',
    '',
    '[0:07] Ömer:  Yes!',
    '[0:08] Dana Reyes: Is it tested?',
    '[0:09] Ömer: Yes. ',
    '[0:12] Priya: We ship it on Friday!',
    '[0:13] …',
    '[0:14] Speaker 1: So.',
    '[0:15] Speaker 1: Well.',
  ].join('\r\n');
  expect((await preCleanTranscript(transcript, collapseLoopedSpeech)).split('\n')).toEqual([
    '[0:01] Dana Reyes: We ship it on Friday. Is that right?',
    '[0:06] Ömer: Yes.',
    '[0:08] Dana Reyes: Is it tested?',
    '[0:09] Ömer: Yes.',
    '[0:14] Speaker 1: So.',
    '[0:15] Speaker 1: Well.',
  ]);
});
