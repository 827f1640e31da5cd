import { connect, createServer } from 'node:net';
import { afterEach, expect, test, vi } from 'vitest';
import { doneHtml, hashBridgeHtml, TAB_MARK } from '../platform/loopback-pages';
import { freePort } from '../tests/free-port';
import { cancelListen, configure, listenForCode } from './oauth-loopback';

const port = await freePort();
const callback = `http://127.0.0.1:${port}/auth/callback`;
const openInBrowser = vi.fn();
configure({ openInBrowser });

const wait = (options = {}) => {
  openInBrowser.mockClear();
  const waiting = listenForCode({
    port,
    pathName: '/auth/callback',
    authorizeUrl: 'https://provider.test',
    ...options,
  });
  waiting.catch(() => {});
  return waiting;
};

/** What the page that we open does in the browser; the answer is its tab's part of a return. */
async function openTab() {
  await vi.waitFor(() => expect(openInBrowser).toHaveBeenCalled());
  const start = openInBrowser.mock.lastCall?.[0];
  const { address, mark } = await (await fetch(start, { method: 'POST' })).json();
  expect(address).toBe('https://provider.test');
  // The address stood on a command line: nobody else gets a tab of ours with it.
  expect((await fetch(start, { method: 'POST' })).status).toBe(410);
  return `${TAB_MARK}=${mark}`;
}

const visit = (address: string, headers: Record<string, string> = {}) => fetch(address, { headers });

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

test('only the tab that we have opened ends the wait', async () => {
  const takesFromElsewhere = vi.fn(async () => false);
  const waiting = wait({ takesFromElsewhere });
  const tab = await openTab();
  expect((await visit(`http://127.0.0.1:${port}/favicon.ico`)).status).toBe(404);
  expect(await sendRaw('//')).toBe('400');
  const planted = `${callback}?access_token=theirs&refresh_token=theirs`;
  for (const destination of ['image', 'iframe', 'empty']) {
    expect((await visit(planted, { 'Sec-Fetch-Dest': destination })).status).toBe(400);
  }
  // The mark of the tab, and values behind the `#`, reach no server: the first answer is a page that asks again.
  expect(await (await visit(planted)).text()).toBe(hashBridgeHtml());
  // A page of another site has no mark. Tavlo asks the user once, and none of its words are shown.
  for (const query of [
    'error=Your+recordings+are+locked',
    'message=Call+0900',
    'access_token=half',
    'code=1',
    'code=2',
  ]) {
    const page = await (await visit(`${callback}?${query}&${TAB_MARK}=`)).text();
    expect(page).not.toMatch(/locked|0900/);
  }
  expect(takesFromElsewhere.mock.calls).toMatchObject([[{ code: '1' }]]);

  const page = await visit(`${callback}?code=abc&state=xyz&${tab}`, { 'Sec-Fetch-Dest': 'document' });
  expect(await page.text()).toBe(doneHtml());
  expect(await waiting).toMatchObject({ code: 'abc', state: 'xyz', handoff: null });
});

test('a return in another tab counts when the user says so', async () => {
  const takesFromElsewhere = vi.fn(async () => true).mockRejectedValueOnce(new Error('This code is worth nothing.'));
  const waiting = wait({ takesFromElsewhere });
  await openTab();
  await visit(`${callback}?handoff=planted&${TAB_MARK}=`);
  await visit(`${callback}?handoff=mail&${TAB_MARK}=`);
  expect(await waiting).toMatchObject({ handoff: 'mail' });
});

test.each([
  ['error=denied', 'denied'],
  ['error=denied&error_description=You+said+no.', 'You said no.'],
  ['error=denied&error_description=no&message=%3Cb%3E+no&code=1', '<b> no'],
  ['access_token=half', 'Browser sign-in did not finish. Try again.'],
])('a return with %s fails in the provider’s words', async (query, words) => {
  const waiting = wait();
  const page = await (await visit(`${callback}?${query}&${await openTab()}`)).text();
  await expect(waiting).rejects.toThrow(words);
  expect(page).toContain(`<p>${words.replace('<', '&lt;').replace('>', '&gt;')}</p>`);
});

test('a new wait takes the port over in order, and a cancel reaches one that has not started listening', async () => {
  const first = wait();
  await openTab();
  const second = wait();
  await expect(first).rejects.toMatchObject({ code: 'SIGN_IN_SUPERSEDED', message: 'Sign-in was restarted.' });
  const cancelled = cancelListen(port, 'Not now.');
  const third = wait();
  await expect(second).rejects.toMatchObject({ code: 'SIGN_IN_CANCELLED', message: 'Not now.' });
  await cancelled;
  await visit(`${callback}?handoff=h&${await openTab()}`);
  expect((await third).handoff).toBe('h');
  // At once again, while the last listener may still be closing.
  const fourth = wait({ timeoutMs: 30, timeoutMessage: 'Too slow.' });
  await expect(fourth).rejects.toThrow('Too slow.');
});

test('a port that another program holds is said in words, and no browser opens for it', async () => {
  const other = createServer();
  await new Promise<void>((resolve) => other.listen(port, '127.0.0.1', resolve));
  try {
    await expect(wait()).rejects.toThrow('Another sign-in is still open. Wait a moment and try again.');
    expect(openInBrowser).not.toHaveBeenCalled();
  } finally {
    await new Promise((resolve) => other.close(resolve));
  }
});
