import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { osLiveSpeech } from './os-live-speech';

test.each([
  ['darwin', 'tavlo-live-speech-mac', 'macOS live speech helper is not installed yet.', false],
  ['win32', 'tavlo-live-speech-win.exe', 'Windows live speech helper is not installed yet.', true],
  ['linux', 'tavlo-live-speech', 'On-device OS speech is not available on Linux.', false],
])('on %s, recognition is only available with a helper program, if at all', (platform, file, reason, starts) => {
  const resourcesPath = mkdtempSync(join(tmpdir(), 'helpers-'));
  onTestFinished(() => rmSync(resourcesPath, { recursive: true }));
  const speech = osLiveSpeech({ platform, resourcesPath });
  expect(speech.status()).toEqual({ available: false, reason: expect.stringContaining(reason) });
  expect(speech.tryStart(() => {})).toBeNull();
  writeFileSync(join(resourcesPath, file), '');
  expect(speech.status().available).toBe(platform !== 'linux');
  expect([speech.tryStart() !== null, speech.tryStart(() => {}) !== null]).toEqual([false, starts]);
});
