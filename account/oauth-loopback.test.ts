import { connect, createServer } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { freePort } from '../tests/free-port';
import { cancelListen, doneHtml, hashBridgeHtml, listenForCode } from './oauth-loopback';

const port = await freePort();
const callback = `http://127.0.0.1:${port}/auth/callback`;
const wait = (options = {}) => {
  const waiting = listenForCode({ port, pathName: '/auth/callback', ...options });
  waiting.catch(() => {});
  return waiting;
};

/** The listener starts a moment after the call. */
async function visit(address: string, headers: Record<string, string> = {}) {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await fetch(address, { headers });
    } catch (error) {
      if (attempt === 20) throw error;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  }
}

/** `fetch` tidies its addresses; a hostile page does not. */
function sendRaw(target: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(port, '127.0.0.1', () => socket.write(`GET ${target} HTTP/1.1\r\nHost: x\r\n\r\n`));
    socket.once('data', (answer) => {
      resolve(answer.toString().split(' ')[1] ?? '');
      socket.destroy();
    });
    socket.on('error', reject);
  });
}

afterEach(() => cancelListen(port));

test('nothing but the browser’s own return ends the wait', async () => {
  const waiting = wait();
  expect((await visit(`http://127.0.0.1:${port}/favicon.ico`)).status).toBe(404);
  expect(await sendRaw('//')).toBe('400');
  const planted = `${callback}?access_token=theirs&refresh_token=theirs`;
  for (const destination of ['image', 'iframe', 'empty']) {
    expect((await visit(planted, { 'Sec-Fetch-Dest': destination })).status).toBe(400);
  }
  // Values behind the `#` never reach a server, so the first answer is a page that asks again with them.
  expect(await (await visit(callback)).text()).toBe(hashBridgeHtml());
  expect(await (await visit(`${callback}?access_token=half`)).text()).toBe(hashBridgeHtml());

  const page = await visit(`${callback}?code=abc&state=xyz`, { 'Sec-Fetch-Dest': 'document' });
  expect(await page.text()).toBe(doneHtml());
  expect(await waiting).toMatchObject({ code: 'abc', state: 'xyz', handoff: null });
});

test.each([
  ['error=denied', 'denied'],
  ['error=denied&error_description=You+said+no.', 'You said no.'],
  ['error=denied&error_description=no&message=%3Cb%3E+no&code=1', '<b> no'],
])('a return with %s fails in the provider’s words', async (query, words) => {
  const waiting = wait();
  const page = await (await visit(`${callback}?${query}`)).text();
  await expect(waiting).rejects.toThrow(words);
  expect(page).toContain(`<p>${words.replace('<', '&lt;').replace('>', '&gt;')}</p>`);
});

test('a new wait takes the port over in order, and a cancel reaches one that has not started listening', async () => {
  const first = wait();
  await visit(`http://127.0.0.1:${port}/`);
  const second = wait();
  await expect(first).rejects.toMatchObject({ code: 'SIGN_IN_SUPERSEDED', message: 'Sign-in was restarted.' });
  const cancelled = cancelListen(port, 'Not now.');
  const third = wait();
  await expect(second).rejects.toMatchObject({ code: 'SIGN_IN_CANCELLED', message: 'Not now.' });
  await cancelled;
  await visit(`${callback}?handoff=h`);
  expect((await third).handoff).toBe('h');
  // At once again, while the last listener may still be closing.
  const fourth = wait({ timeoutMs: 30, timeoutMessage: 'Too slow.' });
  await expect(fourth).rejects.toThrow('Too slow.');
});

test('a port that another program holds is said in words', async () => {
  const other = createServer();
  await new Promise<void>((resolve) => other.listen(port, '127.0.0.1', resolve));
  try {
    await expect(wait()).rejects.toThrow('Another sign-in is still open. Wait a moment and try again.');
  } finally {
    await new Promise((resolve) => other.close(resolve));
  }
});
