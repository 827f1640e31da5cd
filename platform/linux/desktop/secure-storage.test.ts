/*
 * Runs secure storage against a D-Bus daemon that is started anew for each test, and checks when
 * the key becomes available, when the user is asked, and whether text from an earlier storage can
 * still be decrypted. Some tests control the keyring through the daemon's helpers, others let
 * playWallet answer on the same bus. Each storage holds its key in memory, so a second storage
 * stands for a later run of the program and has to get the key from the keyring again. The order
 * of starting the storage and the keyring matters, because it decides whether the key is found by
 * start itself or by a later signal.
 */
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

/**
 * Starts a storage with its own bus connection, which the caller has to close. Spreading the
 * storage is fine because its methods share their state through closures and don't use "this".
 */
async function startStorage() {
  const bus = createBus(daemon.socket);
  const storage = createSecureStorage(bus);
  await storage.start();
  return { ...storage, bus };
}

test('decrypts what an earlier run has encrypted, and detects changes to it', async () => {
  await daemon.unlockKeyring();
  const first = await startStorage();
  expect([first.available(), first.backend()]).toEqual([true, 'keyring']);
  const secret = first.encrypt('pässword');
  expect(secret.subarray(0, 3).toString()).toBe('v11');
  first.bus.close();

  const second = await startStorage();
  expect(second.decrypt(secret)).toBe('pässword');
  // Byte 20 lies in the encrypted text: 3 bytes of mark and 12 of nonce come first, and the 9
  // bytes of "pässword" in UTF-8 fill 15 to 23. Flipping one bit there makes the check of the GCM
  // tag fail.
  secret[20] = (secret[20] ?? 0) ^ 1;
  expect(() => second.decrypt(secret)).toThrow('another keyring');
  // The mark alone is too short: the text would have to end at 3 - 16 = -13, before its start at
  // 15, so this is refused before anything is decrypted.
  expect(() => second.decrypt(Buffer.from('v11'))).toThrow('another keyring');
  second.bus.close();
});

test('starts with a locked keyring, creates no second key, and uses the keyring once it is unlocked', async () => {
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
  // Decrypting the first run's text also shows that no second key was created while the keyring
  // was locked.
  expect([second.decrypt(secret), second.isLocked()]).toEqual(['kept', false]);
  first.bus.close();
  second.bus.close();
});

test('after a login without a password, uses the keyring as soon as it is opened for the first time', async () => {
  await daemon.unlockKeyring();
  const before = await startStorage();
  const secret = before.encrypt('kept');
  before.bus.close();
  await daemon.loginWithoutPassword();
  const storage = await startStorage();
  const opened = vi.fn();
  // The listener is added while there is no key yet, so it is kept until the keyring opens, then
  // called once and dropped.
  storage.onAvailable(opened);
  expect(storage.available()).toBe(false);
  await daemon.openKeyring();
  await vi.waitFor(() => expect(opened).toHaveBeenCalledOnce(), 5_000);
  expect(storage.decrypt(secret)).toBe('kept');
  storage.bus.close();
});

type Wallet = {
  /** Other names of the service. */
  names?: string[];
  /** The content of our entry; null if there is none. */
  secret?: string | null;
  /**
   * Whether the alias "default" leads to a collection. If not, ReadAlias answers "/", and opening
   * the keyring means creating one.
   */
  exists?: boolean;
  /** Whether the user agrees when asked. */
  opens?: boolean;
};

/**
 * Imitates a keyring, because real ones ask the user through a program of the desktop. Like KDE's wallet, it is locked
 * until a program has requested it, and the user has agreed or the login has done so for them.
 */
async function playWallet({ names = [], secret: kept = null, exists = true, opens = true }: Wallet) {
  const [service, collection, item] = ['Service', 'Collection', 'Item'].map((name) => `org.freedesktop.Secret.${name}`);
  const [root, question] = ['/org/freedesktop/secrets', '/org/freedesktop/secrets/prompt/p0'];
  const [place, entry] = [`${root}/collection/kdewallet`, `${root}/collection/kdewallet/0`];
  // The methods below read and change this one object, and the test gets the same object back, so
  // it sees the current count of questions and the label.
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
          // The first list is for unlocked items, the second for locked ones. Without an entry
          // both are empty, even if the wallet is locked.
          run() {
            const found = wallet.secret === null ? [] : [entry];
            return wallet.isLocked ? [[], found] : [found, []];
          },
        },
        ReadAlias: { takes: 's', gives: 'o', run: () => [wallet.exists ? place : '/'] },
        Unlock: {
          takes: 'ao',
          gives: 'aoo',
          // Accepts the collection or an item in it, since openKeyring passes the locked item if
          // there is one. The path "/" in the answer means that no question is needed.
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
  // With no entry to find, the property Locked is the only sign that the wallet is locked, and
  // keeps the storage from trying to create a key in it.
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
          // The answer changes the wallet before Completed is sent, because the storage ignores
          // the signal's content and simply tries to read the key again.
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
  // The names are requested after the objects are served, and the keyring's own name last. A
  // storage that waits for that name can then call the wallet at once, and finds that the owner of
  // a KDE name is the same.
  for (const name of [...names, 'org.freedesktop.secrets']) {
    await bus.call({ ...daemonOfBus, member: 'RequestName', signature: 'su', body: [name, 0] });
  }
  return Object.assign(wallet, { close: bus.close });
}

/**
 * 32 bytes, the length that a stored key must have after decoding to be accepted.
 */
const KEY = Buffer.alloc(32, 7).toString('base64');
const KDE = ['org.kde.kwalletd5', 'org.kde.kwalletd6'];

test.each([
  ['opens it', { secret: KEY }, ''],
  ["doesn't open it", { secret: KEY, opens: false }, ''],
  ['creates the first one', { exists: false }, 'Default keyring'],
  ['creates the one that later logins will open', { exists: false, names: KDE }, 'kdewallet'],
])('a user who signs in is asked to open the keyring, and %s', async (_does, about, label) => {
  const wallet = await playWallet(about);
  const storage = await startStorage();
  expect([storage.available(), wallet.asked]).toEqual([false, 0]);
  // Only the row in which the user declines has this field, so its presence means false.
  const opens = !('opens' in about);
  // A double click must ask only once.
  expect(await Promise.all([storage.askToOpen(), storage.askToOpen()])).toEqual([opens, opens]);
  expect([storage.available(), wallet.asked, wallet.label]).toEqual([opens, 1, label]);
  // With the key already loaded, the result is false because this call opened nothing, and the
  // user isn't asked.
  if (opens) expect(await storage.askToOpen()).toBe(false);
  for (const connection of [wallet, storage.bus]) connection.close();
});

test.each([
  ['holds the key', KEY],
  ['lost the key because the session ended too soon', ''],
  ['is new', null],
])('opens the wallet of KDE at startup if the login has unlocked it (the wallet %s)', async (_state, secret) => {
  const wallet = await playWallet({ names: KDE, secret });
  const storage = await startStorage();
  expect(storage.available()).toBe(true);
  const text = storage.encrypt('kept');
  storage.bus.close();
  const next = await startStorage();
  expect(next.decrypt(text)).toBe('kept');
  // The first start asked once, which unlocked the wallet. The second finds it unlocked and reads
  // the key without a question.
  expect(wallet.asked).toBe(1);
  for (const connection of [wallet, next.bus]) connection.close();
});

test.each([
  ['is started', '', true],
  ['is left to the login if that opens it', '/run/user/1000/kwallet5.socket', false],
])('the wallet of KDE, if it is not running yet, %s', async (_what, login, isStarted) => {
  vi.stubEnv('KDE_SESSION_VERSION', '5');
  vi.stubEnv('PAM_KWALLET5_LOGIN', login);
  const started = join(daemon.folder, 'started');
  // The keyring's program fails, so the first attempt to read the key fails too and the storage
  // considers starting KDE's wallet. The wallet's program only leaves a file as proof that it ran,
  // and playWallet takes over its name later.
  const programs = { 'org.freedesktop.secrets': '/bin/false', 'org.kde.kwalletd5': `/bin/touch ${started}` };
  for (const [name, program] of Object.entries(programs)) {
    const file = join(daemon.folder, 'services', `${name}.service`);
    writeFileSync(file, `[D-BUS Service]\nName=${name}\nExec=${program}\n`);
  }
  // If the wallet is to be started, start is still waiting for its names to appear, so playWallet
  // must run before start is awaited. In the other case start has to finish while there is no
  // wallet.
  const starting = startStorage();
  if (isStarted) await vi.waitFor(() => expect(existsSync(started)).toBe(true), 5_000);
  else await starting;
  const wallet = await playWallet({ names: KDE, secret: KEY });
  const storage = await starting;
  expect([existsSync(started), storage.available()]).toEqual([isStarted, isStarted]);
  for (const connection of [wallet, storage.bus]) connection.close();
  vi.unstubAllEnvs();
});

test('does not ask again for the wallet of KDE until the user signs in', async () => {
  const wallet = await playWallet({ names: ['org.kde.ksecretd'], secret: KEY, opens: false });
  const storage = await startStorage();
  // The one question comes from start, which requests KDE's wallet without waiting for a sign-in.
  // After the refusal, only askToOpen leads to another.
  expect([storage.available(), storage.isLocked(), wallet.asked]).toEqual([false, true, 1]);
  await storage.askToOpen();
  expect(wallet.asked).toBe(2);
  for (const connection of [wallet, storage.bus]) connection.close();
});

test('uses a keyring that starts after the program and is already open', async () => {
  const storage = createSecureStorage(createBus(daemon.socket));
  // Nothing is locked at this point, so start returns without waiting, but keeps watching for an
  // owner of the keyring's name. That is how the keyring is noticed below.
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
  // A missing keyring or bus must not make start reject: it logs a warning and leaves the storage
  // without a key.
  await storage.start();
  expect(storage.available()).toBe(false);
});
