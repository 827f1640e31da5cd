import { randomBytes } from 'node:crypto';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startDisplay } from '../../../tests/desktop';
import { createXLink } from '../x11/x-link';
import { createClipboard } from './clipboard';

let desktop: Awaited<ReturnType<typeof startDisplay>>;
beforeAll(async () => {
  desktop = await startDisplay();
  vi.stubEnv('DISPLAY', desktop.display);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await desktop.stop();
});

const paste = (format: string) => desktop.run('xclip', '-selection', 'clipboard', '-out', '-target', format);

test('pastes copied data in every format that other programs request', async () => {
  const x = createXLink(desktop.display);
  const clipboard = createClipboard(x);

  await clipboard.writeHtml('<b>Grüße</b>', 'Grüße');
  expect([await paste('text/html'), await paste('UTF8_STRING')]).toEqual(['<b>Grüße</b>', 'Grüße']);

  // More than fits into one request to the X server.
  const picture = randomBytes(400_000).toString('base64');
  await clipboard.writePicture(Buffer.from(picture));
  expect((await paste('image/png')) === picture).toBe(true);
  await expect(paste('UTF8_STRING')).rejects.toThrow();

  await clipboard.writeFiles(['/tmp/a b.png', '/tmp/ü.png']);
  expect(await paste('text/uri-list')).toBe('file:///tmp/a%20b.png\r\nfile:///tmp/%C3%BC.png');

  await clipboard.writeText('the last words');
  clipboard.close();
  x.close();
  expect(await paste('UTF8_STRING')).toBe('the last words');
  expect(await createClipboard(createXLink(desktop.display)).readText()).toBe('the last words');
});

test('fails with a message for the user if there is no display', async () => {
  await expect(createClipboard(createXLink('')).writeText('x')).rejects.toMatchObject({
    code: 'CLIPBOARD_UNAVAILABLE',
  });
});
