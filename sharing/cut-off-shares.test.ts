import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { stateFilesWritten } from '../core/state-file';
import { createCutOffShares } from './cut-off-shares';

test('tells the user once if the program ended while it was sending a recording', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-cut-off-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  let accountId = 'ann';
  const notify = vi.fn();
  const start = () => createCutOffShares({ file: join(folder, 'sending.json'), accountId: () => accountId, notify });
  const never = new Promise<never>(() => {});

  const first = start();
  void first.during('Slack', never);
  await first.during('Teams', Promise.resolve());
  await expect(first.during('Teams', Promise.reject(new Error('No network.')))).rejects.toThrow('No network.');
  // The user has changed to another account and back, and the recording is still on its way.
  first.tell();
  expect(notify).not.toHaveBeenCalled();
  await stateFilesWritten();

  const second = start();
  accountId = 'bob';
  second.tell();
  expect(notify).not.toHaveBeenCalled();
  accountId = 'ann';
  second.tell();
  expect(notify.mock.calls).toEqual([[expect.stringContaining('Check in Slack whether it has arrived.')]]);
  await stateFilesWritten();
  start().tell();
  expect(notify).toHaveBeenCalledTimes(1);
});
