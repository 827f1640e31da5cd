import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { endRunningPrograms } from '../../../core/run-program';
import { openTestDisplay } from '../../../tests/display';
import { createWebWindow } from './web-window';

test('opens web pages for a user who has no browser, each in its own window', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-web-window-'));
  const display = await openTestDisplay();
  const openWebWindow = createWebWindow(() => folder);
  const search = (title: string) => execFileSync('xdotool', ['search', '--onlyvisible', '--name', title]).toString();
  try {
    for (const title of ['First', 'Second']) {
      expect(await openWebWindow(`data:text/html,<title>${title} page</title>`)).toBe(true);
      await vi.waitFor(() => expect(search(`${title} page`)).not.toBe(''), { timeout: 20_000, interval: 200 });
    }
  } finally {
    endRunningPrograms();
    display.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 9, retryDelay: 200 });
  }
});
