import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { eventually, LOGIN_KEYRING, startBus } from '../../../tests/desktop';
import { createBus, variant } from './bus';
import { createSecureStorage } from './secure-storage';

let daemon: Awaited<ReturnType<typeof startBus>>;
beforeEach(async () => {
  daemon = await startBus();
});
afterEach(() => daemon.stop());

async function startStorage() {
  const bus = createBus(daemon.socket);
  const storage = createSecureStorage(bus);
  await storage.start();
  return { ...storage, bus };
}

test('what one run encrypts, the next decrypts, and nobody can change it unseen', async () => {
  await daemon.unlockKeyring();
  const first = await startStorage();
  expect([first.available(), first.backend()]).toEqual([true, 'keyring']);
  const secret = first.encrypt('pässword');
  expect(secret.subarray(0, 3).toString()).toBe('v11');
  first.bus.close();

  const second = await startStorage();
  expect(second.decrypt(secret)).toBe('pässword');
  secret[20] = (secret[20] ?? 0) ^ 1;
  expect(() => second.decrypt(secret)).toThrow('another keyring');
  expect(() => second.decrypt(Buffer.from('v11'))).toThrow('another keyring');
  second.bus.close();
});

test('a locked keyring neither holds up the start nor gets a second key, and counts once it opens', async () => {
  await daemon.unlockKeyring();
  const first = await startStorage();
  const secret = first.encrypt('kept');
  await first.bus.call({
    to: 'org.freedesktop.secrets',
    path: '/org/freedesktop/secrets',
    interface: 'org.freedesktop.Secret.Service',
    member: 'Lock',
    signature: 'ao',
    body: [[LOGIN_KEYRING]],
  });

  const second = await startStorage();
  expect([second.available(), second.backend(), second.isLocked()]).toEqual([false, 'basic_text', true]);
  expect(() => second.encrypt('x')).toThrow('not available');

  await daemon.openKeyring();
  expect(await eventually(() => second.available())).toBe(true);
  expect([second.decrypt(secret), second.isLocked()]).toEqual(['kept', false]);
  first.bus.close();
  second.bus.close();
});

test('after a login without a password the keyring counts from the moment when it is first opened', async () => {
  await daemon.unlockKeyring();
  const before = await startStorage();
  const secret = before.encrypt('kept');
  before.bus.close();
  await daemon.loginWithoutPassword();
  const storage = await startStorage();
  const opened = vi.fn();
  storage.onAvailable(opened);
  expect(storage.available()).toBe(false);
  await daemon.openKeyring();
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce(), 5_000);
  expect(storage.decrypt(secret)).toBe('kept');
  storage.bus.close();
});

test.each([true, false])(
  'somebody who signs in is asked for the password of a locked keyring (opens it: %s)',
  async (opens) => {
    // The real one asks through a program of the desktop. This one speaks its protocol and keeps one item.
    const keyring = createBus(daemon.socket);
    let isLocked = true;
    const [item, question] = ['/org/freedesktop/secrets/collection/login/1', '/org/freedesktop/secrets/prompt/1'];
    const secret = ['/session', Buffer.alloc(0), Buffer.from(Buffer.alloc(32, 7).toString('base64')), 'text/plain'];
    keyring.serve('/org/freedesktop/secrets', {
      'org.freedesktop.Secret.Service': {
        methods: {
          OpenSession: { takes: 'sv', gives: 'vo', run: () => [variant('s', ''), '/session'] },
          SearchItems: { takes: 'a{ss}', gives: 'aoao', run: () => (isLocked ? [[], [item]] : [[item], []]) },
          Unlock: { takes: 'ao', gives: 'aoo', run: (wanted: string[]) => [[], wanted[0] === item ? question : '/'] },
          GetSecrets: { takes: 'aoo', gives: 'a{o(oayays)}', run: () => [{ [item]: secret }] },
        },
      },
    });
    const prompt = keyring.serve(question, {
      'org.freedesktop.Secret.Prompt': {
        signals: { Completed: 'bv' },
        methods: {
          Prompt: {
            takes: 's',
            run() {
              isLocked = !opens;
              setImmediate(() => prompt.emit('org.freedesktop.Secret.Prompt', 'Completed', !opens, variant('s', '')));
              return undefined;
            },
          },
        },
      },
    });
    const bus = { to: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
    await keyring.call({ ...bus, member: 'RequestName', signature: 'su', body: ['org.freedesktop.secrets', 0] });

    const storage = await startStorage();
    expect(await storage.askToOpen()).toBe(opens);
    expect(storage.available()).toBe(opens);
    expect(await storage.askToOpen()).toBe(false);
    for (const connection of [keyring, storage.bus]) connection.close();
  },
);

test('a keyring that comes after the program, and is open by then, counts', async () => {
  const storage = createSecureStorage(createBus(daemon.socket));
  await storage.start();
  const opened = vi.fn();
  storage.onAvailable(opened);
  expect(storage.available()).toBe(false);
  await daemon.unlockKeyring();
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce());
  storage.close();
});

test.each([true, false])('without a keyring secure storage is not available (bus: %s)', async (hasBus) => {
  const storage = createSecureStorage(createBus(hasBus ? daemon.socket : null));
  await storage.start();
  expect(storage.available()).toBe(false);
});
