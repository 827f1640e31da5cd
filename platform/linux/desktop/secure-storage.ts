import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { oneAfterAnother } from '../../../core/one-after-another';
import { promiseWithTimeout } from '../../../core/time-limit';
import { userError } from '../../../core/user-error';
import type { Keyring, Unsubscribe } from '../../index';
import { type Bus, variant } from './bus';

const KEYRING = { to: 'org.freedesktop.secrets', path: '/org/freedesktop/secrets' };
const SERVICE = 'org.freedesktop.Secret.Service';
const PROPERTIES = 'org.freedesktop.DBus.Properties';

const DEFAULT_COLLECTION = `${KEYRING.path}/aliases/default`;
const PASSWORD_WAIT_MS = 120_000;

/** What finds our key again among the user's other passwords. */
const ATTRIBUTES = { application: 'tavlo', purpose: 'secure-storage' };

/** What encrypted bytes begin with; the readers of secret files tell them from plain text by it. */
const MARK = Buffer.from('v11');
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Secrets are encrypted here with one random key that lives in the desktop's keyring and is read once. A locked or
 * missing keyring means "not available" until it opens. Nobody is asked to unlock it at the start, where the question
 * would stand in the way.
 */
export function createSecureStorage(bus: Bus): Keyring & { start(): Promise<void>; close(): void } {
  let key: Buffer | null = null;
  let isLocked = false;
  const inTurn = oneAfterAnother();
  const subscriptions: Unsubscribe[] = [];
  const listeners = new Set<() => void>();

  /** One look after another: a keyring that opens during the first is seen by the next. */
  const load = () =>
    inTurn(async () => {
      if (key) return;
      const found = await readOrCreateKey(bus);
      isLocked = found === 'locked';
      if (found !== 'locked') key = found;
    });

  async function lookAgain() {
    if (key) return;
    await load().catch(() => {});
    if (!key) return;
    stopListening();
    for (const listener of listeners) listener();
    listeners.clear();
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
      await load().catch((error) => console.warn('tavlo: no keyring', error.message));
      if (key) return;
      // A keyring that opens for the first time in a session announces only that it has changed.
      const signals = [
        { interface: PROPERTIES, member: 'PropertiesChanged' },
        { interface: SERVICE, member: 'CollectionChanged' },
        { interface: SERVICE, member: 'CollectionCreated' },
      ];
      for (const signal of signals) subscriptions.push(bus.on({ from: KEYRING.to, ...signal }, () => void lookAgain()));
      // One that comes late can be open from its beginning. While there is none, a look would start another in its place.
      subscriptions.push(bus.watchName(KEYRING.to, (owner) => void (owner && lookAgain())));
      void lookAgain(); // it may have opened a moment ago, unheard
    },
    onAvailable(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    async askToOpen() {
      if (key) return false;
      await unlockKeyring(bus).catch((error) => console.warn('tavlo: the keyring stays locked', error.message));
      await lookAgain();
      return key !== null;
    },
    available: () => key !== null,
    backend: () => (key ? 'keyring' : 'basic_text'),
    isLocked: () => isLocked,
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

/** Settles when the user has answered, one way or the other. */
async function unlockKeyring(bus: Bus): Promise<void> {
  const ask = askIn(bus);
  const [, locked] = (await ask('SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[], string[]];
  const [, path] = (await ask('Unlock', 'ao', [[locked[0] ?? DEFAULT_COLLECTION]])) as [string[], string];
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

async function readOrCreateKey(bus: Bus): Promise<Buffer | 'locked' | null> {
  const ask = askIn(bus);

  const [, session] = await ask('OpenSession', 'sv', ['plain', variant('s', '')]);
  const readKey = async (item: string) => {
    const [secrets] = await ask('GetSecrets', 'aoo', [[item], session]);
    const secret = (secrets as Record<string, [string, Buffer, Buffer, string]>)[item]?.[2];
    const found = Buffer.from(Buffer.from(secret ?? []).toString(), 'base64');
    return found.length === KEY_BYTES ? found : null;
  };

  const [unlocked, locked] = (await ask('SearchItems', 'a{ss}', [ATTRIBUTES])) as [string[], string[]];
  if (unlocked[0]) return readKey(unlocked[0]);
  // A second key beside a locked one would make everything encrypted so far unreadable.
  if (locked.length) return 'locked';

  const [collection] = (await ask('ReadAlias', 's', ['default'])) as [string];
  if (collection === '/') return null;
  const inCollection = { to: KEYRING.to, path: collection };
  const [isLocked] = await bus.call({
    ...inCollection,
    interface: PROPERTIES,
    member: 'Get',
    signature: 'ss',
    body: ['org.freedesktop.Secret.Collection', 'Locked'],
  });
  if (isLocked) return 'locked';

  const [item] = (await bus.call({
    ...inCollection,
    interface: 'org.freedesktop.Secret.Collection',
    member: 'CreateItem',
    signature: 'a{sv}(oayays)b',
    body: [
      {
        'org.freedesktop.Secret.Item.Label': variant('s', 'Tavlo Safe Storage'),
        'org.freedesktop.Secret.Item.Attributes': variant('a{ss}', ATTRIBUTES),
      },
      [session, Buffer.alloc(0), Buffer.from(randomBytes(KEY_BYTES).toString('base64')), 'text/plain'],
      true,
    ],
  })) as [string];
  // Read back: a key that the keyring did not keep would be lost with this run, and all secrets with it.
  return item === '/' ? null : readKey(item);
}
