import { expect, test } from 'vitest';
import { runTool } from './run-tool';

const shell = (script: string, options = {}) => runTool('/bin/sh', ['-c', script], options);

test('resolves to the whole output, and reports percentages on the way', async () => {
  const percents: number[] = [];
  const onPercent = (percent: number) => percents.push(percent);
  const { stdout } = await shell("echo '[0:01] We are 90% done.'; echo 'at 12.5 % of 30%'; seq 100000", { onPercent });
  expect([percents, stdout.length > 500_000]).toEqual([[12.5], true]);
});

test.each([
  ['echo warning; echo "model is broken" >&2; exit 3', 'model is broken', 3],
  ['echo only this; exit 1', 'only this', 1],
  ['exit 7', 'sh failed (exit 7)', 7],
  ['kill -SEGV $$', 'sh failed', null],
])('%s rejects with "%s"', async (script, message, exitCode) => {
  await expect(shell(script)).rejects.toMatchObject({ message, exitCode });
});

test('rejects with the reason when a tool hangs, never stops writing, is cancelled or is missing', async () => {
  await expect(shell('sleep 60', { limitMs: 100, limitMessage: 'Too slow.' })).rejects.toThrow('Too slow.');
  await expect(shell('sleep 60', { signal: AbortSignal.abort('left') })).rejects.toBe('left');
  await expect(shell('yes')).rejects.toThrow('does not stop writing');
  await expect(runTool('/nowhere/whisper-cli', [])).rejects.toThrow('Missing whisper-cli.');
});
