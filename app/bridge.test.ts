import { expect, test } from 'vitest';
import type { PlatformWindow } from '../platform';
import { createBridge } from './bridge';
import { type Operations, operations } from './operations';

test('refuses an answer if the account has changed meanwhile, unless the answer is still right', async () => {
  let user = 'ann';
  const bridge = createBridge();
  bridge.configure({ boundAccountId: () => user });
  const comeMeanwhile = (next: string) => {
    user = next;
  };
  bridge.handle({
    loadTranscript: async () => 'The salaries',
    loadAiNotes: async () => {
      comeMeanwhile('tom');
      return 'The salaries';
    },
  });
  bridge.handleForAnyone({
    accountSwitch: async (userId) => {
      comeMeanwhile(userId);
      return { signedIn: true, configured: true, unlocked: true, libraryMismatch: null, userId };
    },
  });
  const ask = (name: keyof Operations, value: string) =>
    bridge.traffic.request({} as PlatformWindow, operations[name].channel, [value]);

  expect(await ask('loadTranscript', 'take-0')).toBe('The salaries');
  await expect(ask('loadAiNotes', 'take-0')).rejects.toMatchObject({ code: 'ACCOUNT_CHANGED' });
  expect(await ask('accountSwitch', 'ann')).toMatchObject({ userId: 'ann' });
});
