import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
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

type Wallet = {
  /** Further names of the service. */
  names?: string[];
  /** What our entry holds; null without one. */
  secret?: string | null;
  exists?: boolean;
  /** Whether the user agrees when asked. */
  opens?: boolean;
};

/**
 * The real ones ask through a program of the desktop. This one speaks their protocol, as KDE's does: locked until the
 * user has agreed, or the login in their place, and somebody has asked.
 */
async function playWallet({ names = [], secret: kept = null, exists = true, opens = true }: Wallet) {
  const [service, collection, item] = ['Service', 'Collection', 'Item'].map((name) => `org.freedesktop.Secret.${name}`);
  const [root, question] = ['/org/freedesktop/secrets', '/org/freedesktop/secrets/prompt/p0'];
  const [place, entry] = [`${root}/collection/kdewallet`, `${root}/collection/kdewallet/0`];
  const wallet = { asked: 0, label: '', isLocked: true, exists, secret: kept };
  const bus = createBus(daemon.socket);
  const failure = (name: string) => Object.assign(new Error(), { code: `org.freedesktop.DBus.Error.${name}` });
  const ask = () => question;
  bus.serve(root, {
    [service as string]: {
      methods: {
        OpenSession: { takes: 'sv', gives: 'vo', run: () => [variant('s', ''), '/session'] },
        SearchItems: {
          takes: 'a{ss}',
          gives: 'aoao',
          run() {
            const found = wallet.secret === null ? [] : [entry];
            return wallet.isLocked ? [[], found] : [found, []];
          },
        },
        ReadAlias: { takes: 's', gives: 'o', run: () => [wallet.exists ? place : '/'] },
        Unlock: {
          takes: 'ao',
          gives: 'aoo',
          run([path]: string[]) {
            if (!wallet.exists || !path?.startsWith(place as string)) throw failure('InvalidObjectPath');
            return wallet.isLocked ? [[], ask()] : [[path], '/'];
          },
        },
        CreateCollection: {
          takes: 'a{sv}s',
          gives: 'oo',
          run(about: Record<string, string>, alias: string) {
            if (alias === 'default') wallet.label = about[`${collection}.Label`] ?? '';
            return ['/', ask()];
          },
        },
        GetSecrets: {
          takes: 'aoo',
          gives: 'a{o(oayays)}',
          run: ([path = '']: string[]) => [
            { [path]: ['/session', Buffer.alloc(0), Buffer.from(wallet.secret ?? ''), 'text/plain'] },
          ],
        },
      },
    },
  });
  bus.serve(place as string, {
    [collection as string]: {
      properties: { Locked: { type: 'b', read: () => wallet.isLocked } },
      methods: {
        CreateItem: {
          takes: 'a{sv}(oayays)b',
          gives: 'oo',
          run(about: object, [, , secret]: [string, Buffer, Buffer], replaces: boolean) {
            if (wallet.isLocked) throw failure('IsLocked');
            expect([Object.keys(about), replaces]).toEqual([[`${item}.Label`, `${item}.Attributes`], true]);
            wallet.secret = secret.toString();
            return [entry, '/'];
          },
        },
      },
    },
  });
  const PROMPT = 'org.freedesktop.Secret.Prompt';
  const prompt = bus.serve(question as string, {
    [PROMPT]: {
      signals: { Completed: 'bv' },
      methods: {
        Prompt: {
          takes: 's',
          run() {
            wallet.asked += 1;
            wallet.isLocked = !opens;
            wallet.exists ||= opens;
            setImmediate(() => prompt.emit(PROMPT, 'Completed', !opens, variant('s', '')));
            return undefined;
          },
        },
      },
    },
  });
  const daemonOfBus = { to: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus' };
  for (const name of [...names, 'org.freedesktop.secrets']) {
    await bus.call({ ...daemonOfBus, member: 'RequestName', signature: 'su', body: [name, 0] });
  }
  return Object.assign(wallet, { close: bus.close });
}

const KEY = Buffer.alloc(32, 7).toString('base64');
const KDE = ['org.kde.kwalletd5', 'org.kde.kwalletd6'];

test.each([
  ['opens it', { secret: KEY }, ''],
  ['does not', { secret: KEY, opens: false }, ''],
  ['makes the first one', { exists: false }, 'Default keyring'],
  ['makes the one that the login opens from then on', { exists: false, names: KDE }, 'kdewallet'],
])('somebody who signs in is asked for the keyring, and %s', async (_does, about, label) => {
  const wallet = await playWallet(about);
  const storage = await startStorage();
  expect([storage.available(), wallet.asked]).toEqual([false, 0]);
  const opens = !('opens' in about);
  // A double click asks once.
  expect(await Promise.all([storage.askToOpen(), storage.askToOpen()])).toEqual([opens, opens]);
  expect([storage.available(), wallet.asked, wallet.label]).toEqual([opens, 1, label]);
  if (opens) expect(await storage.askToOpen()).toBe(false);
  for (const connection of [wallet, storage.bus]) connection.close();
});

test.each([
  ['holds the key', KEY],
  ['has lost it, for the session ended too soon', ''],
  ['is new', null],
])('the wallet of KDE, which waits for each program to ask, is open after the start (%s)', async (_state, secret) => {
  const wallet = await playWallet({ names: KDE, secret });
  const storage = await startStorage();
  expect(storage.available()).toBe(true);
  const text = storage.encrypt('kept');
  storage.bus.close();
  const next = await startStorage();
  expect(next.decrypt(text)).toBe('kept');
  expect(wallet.asked).toBe(1);
  for (const connection of [wallet, next.bus]) connection.close();
});

test.each([
  ['is started', '', true],
  ['is left to a login that opens it', '/run/user/1000/kwallet5.socket', false],
])('a wallet of KDE that does not run yet %s', async (_what, login, isStarted) => {
  vi.stubEnv('KDE_SESSION_VERSION', '5');
  vi.stubEnv('PAM_KWALLET5_LOGIN', login);
  const started = join(daemon.folder, 'started');
  const programs = { 'org.freedesktop.secrets': '/bin/false', 'org.kde.kwalletd5': `/bin/touch ${started}` };
  for (const [name, program] of Object.entries(programs)) {
    const file = join(daemon.folder, 'services', `${name}.service`);
    writeFileSync(file, `[D-BUS Service]\nName=${name}\nExec=${program}\n`);
  }
  const starting = startStorage();
  if (isStarted) await vi.waitFor(() => expect(existsSync(started)).toBe(true), 5_000);
  else await starting;
  const wallet = await playWallet({ names: KDE, secret: KEY });
  const storage = await starting;
  expect([existsSync(started), storage.available()]).toEqual([isStarted, isStarted]);
  for (const connection of [wallet, storage.bus]) connection.close();
  vi.unstubAllEnvs();
});

test('who does not open the wallet of KDE is not asked again until they sign in', async () => {
  const wallet = await playWallet({ names: ['org.kde.ksecretd'], secret: KEY, opens: false });
  const storage = await startStorage();
  expect([storage.available(), storage.isLocked(), wallet.asked]).toEqual([false, true, 1]);
  await storage.askToOpen();
  expect(wallet.asked).toBe(2);
  for (const connection of [wallet, storage.bus]) connection.close();
});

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
