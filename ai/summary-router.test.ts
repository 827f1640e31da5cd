import { expect, test, vi } from 'vitest';
import type { Settings } from '../core/settings-values';
import { userError } from '../core/user-error';
import { createSummaryRouter, type SummaryRequest } from './summary-router';

const TALK = 'We will ship the beta on Friday, and Omar will send the budget report.';

/** Only on-device AI is available. `during` is the result of its work; null means that there is no model. */
function askHere(during: (() => Promise<never>) | null, transcript = TALK) {
  const run = Object.assign(async () => '', { info: {}, sequences: 1, during });
  const router = createSummaryRouter({
    settings: () => ({ workOffline: true }) as Settings,
    gate: { canCallExternalAi: () => false },
    runner: {
      availableRunner: async () => during && { run, model: {} },
      pickModel: () => null,
      disposeRunner: async () => {},
    } as never,
    // This recording never ends.
    captureWatch: { isCapturing: () => true, whenNoCapture: () => new Promise(() => {}) },
    usage: { accountId: () => '' } as never,
    orgPrompt: () => '',
  });
  const asked = { transcript, meta: {}, isAiOn: true, quick: () => 'Quick.', ifUnready: 'quick' };
  return router.summarise(asked as unknown as SummaryRequest);
}

test("doesn't wait for the end of a recording if there is no model anyway", async () => {
  expect(await askHere(null)).toMatchObject({ summary: 'Quick.', localReason: 'unready' });
});

test('rejects refused notes while working offline, so that the caller can try again', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  const refuse = () => Promise.reject(userError('LIGHT_SUMMARY_REJECTED', 'invalid JSON'));
  await expect(askHere(refuse)).rejects.toThrow('On-device AI could not finish this summary.');
  expect(await askHere(refuse, 'Hello hello. Good morning.')).toMatchObject({ summary: 'Quick.', localFailed: false });
});
