import { expect, test, vi } from 'vitest';
import { userError } from '../../core/user-error';
import { transcriptionFailureText } from '../transcribe-error';
import { createFirstModels } from './first-models';

test('reports a failed install with a message, and still installs the speaker tools', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const failures = [userError('DOWNLOAD_REFUSED', 'Download failed (503).'), userError('DOWNLOAD_CUT_OFF', 'Cut off.')];
  const noteInstallError = vi.fn();
  const send = vi.fn();
  const ensureFirstModels = createFirstModels({
    whisper: { ensureInstalled: () => Promise.reject(failures.shift()), noteInstallError },
    speakerTools: { ensureInstalled: async (onProgress) => onProgress({ percent: 100, label: 'Ready' }) },
    send,
  });
  await ensureFirstModels();
  expect(noteInstallError).toHaveBeenCalledWith('Download failed (503).');
  expect(send.mock.calls).toEqual([
    ['onTranscribeToolsFailed', { kind: 'transcribe', message: 'Download failed (503).' }],
    ['onDiarizeProgress', { percent: 100, label: 'Ready' }],
  ]);
  await ensureFirstModels();
  expect(noteInstallError).toHaveBeenLastCalledWith(expect.stringContaining('when you are back online'));
});

test.each([
  ["Error invoking remote method 'transcribe': Error: Tavlo AI did not install.", 'Tavlo AI did not install.'],
  ['whisper-cli timed out', 'Transcription timed out. Try again in a moment.'],
  ['Preparing transcription timed out.', 'Preparing transcription timed out.'],
  ['spawn /opt/whisper-cli ENOENT', '-'],
  [
    "ENOSPC: no space left on device, write '/tmp/audio.wav'",
    'There is not enough free disk space. Make some room, then try again.',
  ],
  ['Cannot read properties of undefined\n    at run (/app/main.js:1:2)', '-'],
  ['x'.repeat(241), '-'],
  ['', '-'],
])('shows the error "%s" as "%s"', (message, shown) => {
  expect(transcriptionFailureText(new Error(message), '-')).toBe(shown);
});
