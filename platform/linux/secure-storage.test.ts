import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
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

/** As when another program has had the user open it. */
async function openLockedKeyring(bus: ReturnType<typeof createBus>) {
  const ask = (name: string, member: string, signature: string, body: unknown[]) =>
    bus.call({ ...KEYRING, interface: name, member, signature, body });
  const [, session] = await ask('org.freedesktop.Secret.Service', 'OpenSession', 'sv', ['plain', variant('s', '')]);
  const password = [session, Buffer.alloc(0), Buffer.from(PASSWORD), 'text/plain'];
  const internal = 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface';
  await ask(internal, 'UnlockWithMasterPassword', 'o(oayays)', [COLLECTION, password]);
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
  const lock = { interface: 'org.freedesktop.Secret.Service', member: 'Lock', signature: 'ao', body: [[COLLECTION]] };
  await first.bus.call({ ...KEYRING, ...lock });

  const second = await startStorage();
  expect([second.available(), second.backend()]).toEqual([false, 'basic_text']);
  expect(() => second.encrypt('x')).toThrow('not available');

  await openLockedKeyring(first.bus);
  expect(await eventually(() => second.available())).toBe(true);
  expect(second.decrypt(secret)).toBe('kept');
  first.bus.close();
  second.bus.close();
});

test('after a login without a password the keyring counts from the moment when it is first opened', async () => {
  await unlockKeyring();
  const before = await startStorage();
  const secret = before.encrypt('kept');
  before.bus.close();
  await daemon.kill();
  await daemon.start();
  const locked = spawn('gnome-keyring-daemon', ['--foreground', '--components=secrets'], {
    env: daemon.environment,
    stdio: 'ignore',
  });
  const bus = createBus(daemon.socket);
  const hasKeyring = async () => bus.call({ ...KEYRING, interface: 'org.freedesktop.DBus.Peer', member: 'Ping' });
  expect(await eventually(() => hasKeyring().catch(() => null))).toBeTruthy();

  const storage = await startStorage();
  const opened = vi.fn();
  storage.onAvailable(opened);
  expect(storage.available()).toBe(false);
  await openLockedKeyring(bus);
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce(), 5_000);
  expect(storage.decrypt(secret)).toBe('kept');
  for (const connection of [bus, storage.bus]) connection.close();
  locked.kill();
  await once(locked, 'exit');
});

test.each([true, false])('without a keyring secure storage is not available (bus: %s)', async (hasBus) => {
  const storage = createSecureStorage(createBus(hasBus ? daemon.socket : null));
  await storage.start();
  expect(storage.available()).toBe(false);
});
