import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { eventually, startBus } from '../../tests/desktop';
import { createBus, variant } from './bus';
import { createSecureStorage } from './secure-storage';

let daemon: Awaited<ReturnType<typeof startBus>>;
beforeEach(async () => {
  daemon = await startBus();
});
afterEach(() => daemon.stop());

const KEYRING = { to: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };
const PASSWORD = 'open';
const COLLECTION = '/org/freedesktop/secrets/collection/login';

/** The real keyring; it goes on in the background until its bus ends. */
async function unlockKeyring() {
  const keyring = spawn('gnome-keyring-daemon', ['--unlock', '--components=secrets'], {
    env: daemon.environment,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  keyring.stdin.end(PASSWORD);
  await once(keyring, 'exit');
}

async function startStorage() {
  const bus = createBus(daemon.socket);
  const storage = createSecureStorage(bus);
  await storage.start();
  return { ...storage, bus };
}

test('what one run encrypts, the next decrypts, and nobody can change it unseen', async () => {
  await unlockKeyring();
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
  await unlockKeyring();
  const first = await startStorage();
  const secret = first.encrypt('kept');
  const keyring = (name: string, member: string, signature: string, body: unknown[]) =>
    first.bus.call({ ...KEYRING, interface: name, member, signature, body });
  await keyring('org.freedesktop.Secret.Service', 'Lock', 'ao', [[COLLECTION]]);

  const second = await startStorage();
  expect([second.available(), second.backend()]).toEqual([false, 'basic_text']);
  expect(() => second.encrypt('x')).toThrow('not available');

  const [, session] = await keyring('org.freedesktop.Secret.Service', 'OpenSession', 'sv', ['plain', variant('s', '')]);
  const password = [session, Buffer.alloc(0), Buffer.from(PASSWORD), 'text/plain'];
  const internal = 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface';
  await keyring(internal, 'UnlockWithMasterPassword', 'o(oayays)', [COLLECTION, password]);
  expect(await eventually(() => second.available())).toBe(true);
  expect(second.decrypt(secret)).toBe('kept');
  first.bus.close();
  second.bus.close();
});

test.each([true, false])('without a keyring secure storage is not available (bus: %s)', async (hasBus) => {
  const storage = createSecureStorage(createBus(hasBus ? daemon.socket : null));
  await storage.start();
  expect(storage.available()).toBe(false);
});
