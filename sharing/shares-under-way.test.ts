import { expect, test } from 'vitest';
import { createQuitBlockers } from '../core/quit-blockers';
import { createSharesUnderWay } from './shares-under-way';

test.each([
  ['cancel', 'cancelled'],
  // The recording is being deleted, so the file will be the only copy.
  ['stopSending', 'done'],
] as const)('%s ends the shares of one recording', async (end, file) => {
  const underWay = createSharesUnderWay(createQuitBlockers());
  const share = (signal: AbortSignal) =>
    new Promise<string>((resolve) => {
      signal.addEventListener('abort', () => resolve('cancelled'));
      setImmediate(resolve, 'done');
    });
  const shares = [
    underWay.run('offer', share),
    underWay.run('demo', share),
    underWay.run('demo', share, { isOwnCopy: true }),
  ];
  underWay[end]('demo');
  expect(await Promise.all(shares)).toEqual(['done', 'cancelled', file]);
});
