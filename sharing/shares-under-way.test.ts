import { expect, test } from 'vitest';
import { createQuitBlockers } from '../core/quit-blockers';
import { createSharesUnderWay } from './shares-under-way';

test('cancels one recording, and goes on sending another', async () => {
  const underWay = createSharesUnderWay(createQuitBlockers());
  const send = (signal: AbortSignal) =>
    new Promise<string>((sent, cancelled) => {
      signal.addEventListener('abort', () => cancelled(signal.reason));
      setImmediate(sent, 'sent');
    });
  const [wanted, unwanted] = ['offer', 'demo'].map((id) => underWay.run(id, send));
  underWay.cancel('demo');
  await expect(unwanted).rejects.toMatchObject({ code: 'SHARE_CANCELLED' });
  expect(await wanted).toBe('sent');
});
