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

/** Does what our start page does in the browser. Returns the mark that this tab adds to its return. */
async function openTab() {
  await vi.waitFor(() => expect(openInBrowser).toHaveBeenCalled());
  const start = openInBrowser.mock.lastCall?.[0];
  const { address, mark } = await (await fetch(start, { method: 'POST' })).json();
  expect(address).toBe('https://provider.test');
  // Other programs can see the address on the command line, so it only works once.
  expect((await fetch(start, { method: 'POST' })).status).toBe(410);
  return `${TAB_MARK}=${mark}`;
}

const visit = (address: string, headers: Record<string, string> = {}) => fetch(address, { headers });

/** Sends an address as it is, like a hostile page. `fetch` would clean it up. */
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

test('accepts a return only from the tab that Tavlo has opened', async () => {
  const acceptsReturnFromOtherTab = vi.fn(async () => false);
  const waiting = wait({ acceptsReturnFromOtherTab });
  const tab = await openTab();
  expect((await visit(`http://127.0.0.1:${port}/favicon.ico`)).status).toBe(404);
  expect(await sendRaw('//')).toBe('400');
  const planted = `${callback}?access_token=theirs&refresh_token=theirs`;
  for (const destination of ['image', 'iframe', 'empty']) {
    expect((await visit(planted, { 'Sec-Fetch-Dest': destination })).status).toBe(400);
  }
  // Neither the tab's mark nor values behind the `#` reach a server, so the first answer is a page that sends them.
  expect(await (await visit(planted)).text()).toBe(hashBridgeHtml());
  // Pages of other sites have no mark. Tavlo asks the user only once about them, and shows none of their texts.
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
  expect(acceptsReturnFromOtherTab.mock.calls).toMatchObject([[{ code: '1' }]]);

  const page = await visit(`${callback}?code=abc&state=xyz&${tab}`, { 'Sec-Fetch-Dest': 'document' });
  expect(await page.text()).toBe(doneHtml());
  expect(await waiting).toMatchObject({ code: 'abc', state: 'xyz', handoff: null });
});

test('accepts a return in another tab if the user confirms it', async () => {
  const acceptsReturnFromOtherTab = vi
    .fn(async () => true)
    .mockRejectedValueOnce(new Error('This code is worth nothing.'));
  const waiting = wait({ acceptsReturnFromOtherTab });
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
])("shows the provider's own words after a return with %s", async (query, words) => {
  const waiting = wait();
  const page = await (await visit(`${callback}?${query}&${await openTab()}`)).text();
  await expect(waiting).rejects.toThrow(words);
  expect(page).toContain(`<p>${words.replace('<', '&lt;').replace('>', '&gt;')}</p>`);
});

test("lets a new sign-in take over the port, and can cancel one that isn't listening yet", async () => {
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
  // Starts again at once, while the last listener may still be closing.
  const fourth = wait({ timeoutMs: 30, timeoutMessage: 'Too slow.' });
  await expect(fourth).rejects.toThrow('Too slow.');
});

test('tells the user if another program uses the port, and then opens no browser', async () => {
  const other = createServer();
  await new Promise<void>((resolve) => other.listen(port, '127.0.0.1', resolve));
  try {
    await expect(wait()).rejects.toThrow('Another sign-in is still open. Wait a moment and try again.');
    expect(openInBrowser).not.toHaveBeenCalled();
  } finally {
    await new Promise((resolve) => other.close(resolve));
  }
});
