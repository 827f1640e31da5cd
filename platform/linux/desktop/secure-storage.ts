import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createSerialQueue } from '../../../core/serial-queue';
import { promiseWithTimeout, withTimeout } from '../../../core/time-limit';
import { userError } from '../../../core/user-error';
import type { Keyring, Unsubscribe } from '../../index';
import { BUS_DAEMON, type Bus, variant } from './bus';

const KEYRING = { to: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };
const SERVICE = 'org.freedesktop.Secret.Service';
const PROPERTIES = 'org.freedesktop.DBus.Properties';

const COLLECTION = 'org.freedesktop.Secret.Collection';
const PASSWORD_WAIT_MS = 120_000;
/** If opening the keyring takes longer than this, the user is being asked for the password. */
const OPENS_UNASKED_WITHIN_MS = 2_000;

/** The service of KDE's wallet has had several names. The login only opens the wallet with the name below. */
const KDE_WALLETS = ['org.kde.ksecretd', 'org.kde.kwalletd6', 'org.kde.kwalletd5'];
const KDE_LOGIN_WALLET = 'kdewallet';
const NEW_KEYRING = 'Default keyring';

/** Identifies our key among the user's other passwords. */
const ATTRIBUTES = { application: 'tavlo', purpose: 'secure-storage' };

/** Encrypted bytes begin with this, so that the readers of secret files can tell them from plain text. */
const MARK = Buffer.from('v11');
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Encrypts secrets with a random key, which is stored in the desktop's keyring and read only once. While the keyring is
 * locked or missing, secure storage is not available. The user isn't asked to unlock or create a keyring at startup,
 * where the question would be in the way, but only when they sign in.
 */
export function createSecureStorage(bus: Bus): Keyring & { start(): Promise<void>; close(): void } {
  let key: Buffer | null = null;
  let isLocked = false;
  /** Whether the keyring only opened after `start`. Listeners that are added even later are called then, too. */
  let openedLater = false;
  let opening: Promise<void> | null = null;
  const inTurn = createSerialQueue();
  const subscriptions: Unsubscribe[] = [];
  const listeners = new Set<() => void>();

  /**
   * Reads our key from the keyring, if it is open. Attempts run one after another, so that a keyring that opens during
   * one is found by the next.
   */
  const load = () =>
    inTurn(async () => {
      if (key) return;
      const found = await readOrCreateKey(bus);
      isLocked = found === 'locked';
      if (found !== 'locked') key = found;
    });

  async function loadFirst() {
    try {
      await load();
    } catch (error) {
      if (!(await startKdeWallet(bus))) throw error;
      await load();
    }
  }

  async function loadAgain() {
    if (key) return;
    await load().catch(() => {});
    if (!key) return;
    openedLater = true;
    stopListening();
    for (const listener of listeners) listener();
    listeners.clear();
  }

  /** Asks the user to open the keyring. Calls made while the question is open wait for the same answer. */
  function open(): Promise<void> {
    opening ??= openKeyring(bus)
      .catch((error) => console.warn('tavlo: the keyring stays locked', error.message))
      .then(loadAgain)
      .finally(() => {
        opening = null;
      });
    return opening;
  }

  /**
   * Opens KDE's wallet, usually without a question. Even if the login has opened it, the wallet is locked for each
   * program until that program requests it. Only users who gave the wallet a password of its own are asked for that, as
   * by every program on KDE.
   */
  async function openUnasked() {
    if (isLocked && (await isKdeWallet(bus))) await open();
  }

  function stopListening() {
    for (const unsubscribe of subscriptions.splice(0)) unsubscribe();
  }

  const theKey = () => {
    if (!key) throw userError('SECURE_STORAGE_UNAVAILABLE', 'The keyring of this computer is not available.');
    return key;
  };

  return {
    async start() {
      await loadFirst().catch((error) => console.warn('tavlo: no keyring', error.message));
      if (key) return;
      // A keyring that opens for the first time in a session only reports that it has changed.
      const signals = [
        { interface: PROPERTIES, member: 'PropertiesChanged' },
        { interface: SERVICE, member: 'CollectionChanged' },
        { interface: SERVICE, member: 'CollectionCreated' },
      ];
      for (const signal of signals) subscriptions.push(bus.on({ from: KEYRING.to, ...signal }, () => void loadAgain()));
      // A keyring that starts late may already be open. It is only checked once it is there, because the request would
      // start another keyring in its place.
      const firstCheck = new Promise<void>((resolve) => {
        const check = async (owner: string | null) => {
          if (owner) await loadAgain().then(openUnasked);
          resolve();
        };
        subscriptions.push(bus.watchName(KEYRING.to, (owner) => void check(owner)));
      });
      if (isLocked)
        await promiseWithTimeout(firstCheck, OPENS_UNASKED_WITHIN_MS, 'The keyring stays locked.').catch(() => {});
      // If the keyring is open by now, it counts as open from the start.
      openedLater = false;
    },
    onAvailable(listener) {
      if (openedLater) setImmediate(listener);
      else listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async askToOpen() {
      if (key) return false;
      await open();
      return key !== null;
    },
    available: () => key !== null,
    backend: () => (key ? 'keyring' : 'basic_text'),
    isLocked: () => isLocked,
    isAskedFor: () => opening !== null,
    encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', theKey(), nonce);
      return Buffer.concat([MARK, nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    decrypt(bytes) {
      const data = Buffer.from(bytes);
      const start = MARK.length + NONCE_BYTES;
      const end = data.length - TAG_BYTES;
      if (end < start || !data.subarray(0, MARK.length).equals(MARK)) throw unreadable();
      const cipher = createDecipheriv('aes-256-gcm', theKey(), data.subarray(MARK.length, start));
      cipher.setAuthTag(data.subarray(end));
      try {
        return cipher.update(data.subarray(start, end), undefined, 'utf8') + cipher.final('utf8');
      } catch (error) {
        throw unreadable(error);
      }
    },
    close: stopListening,
  };
}

const unreadable = (cause?: unknown) =>
  userError('SECRET_UNREADABLE', 'This secret was encrypted with another keyring.', cause);

const askIn = (bus: Bus) => (member: string, signature: string, body: unknown[]) =>
  bus.call({ ...KEYRING, interface: SERVICE, member, signature, body });

async function isKdeWallet(bus: Bus): Promise<boolean> {
  const ownerOf = async (name: string) => {
    const owner = bus.call({ ...BUS_DAEMON, member: 'GetNameOwner', signature: 's', body: [name] });
    return (await owner.catch(() => [null]))[0];
  };
  const [keyring, ...wallets] = await Promise.all([KEYRING.to, ...KDE_WALLETS].map(ownerOf));
  return keyring !== null && wallets.includes(keyring);
}

/**
 * Starts KDE's wallet, because a request for a keyring doesn't. After a login with a password, the login starts and
 * opens the wallet by itself. Started before that, it would stay locked. Resolves to whether there is a keyring now.
 */
async function startKdeWallet(bus: Bus): Promise<boolean> {
  const { KDE_SESSION_VERSION: isKde, PAM_KWALLET5_LOGIN: comesWithLogin } = process.env;
  if (!isKde || comesWithLogin) return false;
  const starts = (name: string) =>
    bus.call({ ...BUS_DAEMON, member: 'StartServiceByName', signature: 'su', body: [name, 0] }).then(
      () => true,
      () => false,
    );
  for (const name of KDE_WALLETS) if (await starts(name)) return appears(bus, KEYRING.to);
  return false;
}

async function appears(bus: Bus, name: string): Promise<boolean> {
  let stopWatching: Unsubscribe = () => {};
  const appeared = new Promise<true>((resolve) => {
    stopWatching = bus.watchName(name, (owner) => owner && resolve(true));
  });
  const isThere = await withTimeout(appeared, OPENS_UNASKED_WITHIN_MS);
  stopWatching();
  return isThere === true;
}

/**
 * Unlocks the keyring, or lets the desktop create the first one, for which it asks the user for a password. Resolves
 * when the user has answered, whatever the answer is.
 */
async function openKeyring(bus: Bus): Promise<void> {
  const ask = askIn(bus);
  const [, [locked]] = (await ask('SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[], string[]];
  const [collection] = (await ask('ReadAlias', 's', ['default'])) as [string];
  if (locked || collection !== '/') {
    const [, prompt] = await ask('Unlock', 'ao', [[locked ?? collection]]);
    return untilAnswered(bus, prompt as string);
  }
  const label = variant('s', (await isKdeWallet(bus)) ? KDE_LOGIN_WALLET : NEW_KEYRING);
  const [, prompt] = await ask('CreateCollection', 'a{sv}s', [{ [`${COLLECTION}.Label`]: label }, 'default']);
  return untilAnswered(bus, prompt as string);
}

async function untilAnswered(bus: Bus, path: string): Promise<void> {
  if (path === '/') return;
  const prompt = { to: KEYRING.to, path, interface: 'org.freedesktop.Secret.Prompt' };
  let stopListening: Unsubscribe = () => {};
  const answered = new Promise<void>((resolve) => {
    stopListening = bus.on({ from: KEYRING.to, ...prompt, member: 'Completed' }, () => resolve());
  });
  try {
    await bus.call({ ...prompt, member: 'Prompt', signature: 's', body: [''] });
    await promiseWithTimeout(answered, PASSWORD_WAIT_MS, 'Nobody has answered the question for its password.');
  } finally {
    stopListening();
  }
}

/**
 * Returns our key from the keyring, and creates it if there is none. Returns null if there is no keyring, or if it has an
 * entry of ours that we can't use.
 */
async function readOrCreateKey(bus: Bus): Promise<Buffer | 'locked' | null> {
  const ask = askIn(bus);
  const [, session] = await ask('OpenSession', 'sv', ['plain', variant('s', '')]);
  /** Returns the secrets of these items; undefined for those that we may not read. */
  const read = async (items: string[]) => {
    const [secrets] = await ask('GetSecrets', 'aoo', [items, session]);
    const found = secrets as Record<string, [string, Buffer, Buffer, string]>;
    return items.map((item) => found[item]?.[2]);
  };
  const keyIn = (secrets: (Buffer | undefined)[]) =>
    secrets.map((secret) => Buffer.from(String(secret), 'base64')).find(({ length }) => length === KEY_BYTES) ?? null;

  const [unlocked, locked] = (await ask('SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[], string[]];
  const kept = unlocked.length ? await read(unlocked) : [];
  const key = keyIn(kept);
  if (key) return key;
  // A second key next to a locked one would make everything that was encrypted so far unreadable.
  if (locked.length) return 'locked';
  // KDE's wallet stores an item at once, but its secret only seconds later. If the session ends in between, the item
  // stays empty and can be replaced. An item with any other content is left alone.
  const canBeReplaced = kept.every((secret) => secret?.length === 0);
  if (!canBeReplaced) return null;

  const [collection] = (await ask('ReadAlias', 's', ['default'])) as [string];
  if (collection === '/') return null;
  if (await isLockedNow(bus, collection)) return 'locked';
  const item = await createKey(bus, collection, session);
  if (item === '/') return null;
  // Reads the key back. If the keyring had not stored it, the key and all secrets would be lost after this run.
  return keyIn(await read([item]));
}

async function isLockedNow(bus: Bus, collection: string): Promise<boolean> {
  const properties = { to: KEYRING.to, path: collection, interface: PROPERTIES };
  const [isLocked] = await bus.call({ ...properties, member: 'Get', signature: 'ss', body: [COLLECTION, 'Locked'] });
  return Boolean(isLocked);
}

/** Creates a new key in the keyring, and returns its path there. */
async function createKey(bus: Bus, collection: string, session: unknown): Promise<string> {
  const about = {
    'org.freedesktop.Secret.Item.Label': variant('s', 'Tavlo Safe Storage'),
    'org.freedesktop.Secret.Item.Attributes': variant('a{ss}', ATTRIBUTES),
  };
  const key = Buffer.from(randomBytes(KEY_BYTES).toString('base64'));
  const [item] = await bus.call({
    to: KEYRING.to,
    path: collection,
    interface: COLLECTION,
    member: 'CreateItem',
    signature: 'a{sv}(oayays)b',
    body: [about, [session, Buffer.alloc(0), key, 'text/plain'], true],
  });
  return item as string;
}
