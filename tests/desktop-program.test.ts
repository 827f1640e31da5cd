import { afterEach, expect, test } from 'vitest';
import { startServer } from './display';
import { programIn } from './program';

const closing: (() => unknown)[] = [];
afterEach(() => {
  for (const close of closing.splice(0).reverse()) close();
});

test('ends with its display, so that the program can start again after the next login', async () => {
  const { server, name: DISPLAY } = await startServer('1280x800');
  const program = programIn({ DISPLAY });
  closing.push(() => server.kill(), program.remove);
  const ended = program.start();
  await program.until(() => program.isVisible(), 40_000);
  server.kill();
  expect(await ended).toBe(0);
});
