import type { SecretFiles } from '../../account/secret-file';

const FILE = 'slack-oauth-pending.json';
const LIFETIME_MS = 15 * 60_000;

/** A sign-in that has begun. It has a code once the user has approved. */
type PendingRecord = { code: string; verifier: string; state: string; accountId: string };

const NOTHING: PendingRecord = { code: '', verifier: '', state: '', accountId: '' };

export type PendingSignIn = ReturnType<typeof createPendingSignIn>;

/**
 * Shares a sign-in between all running copies of the program, because only one of them receives the answer from the
 * browser. Without a keyring, each copy only has its own.
 */
export function createPendingSignIn(
  secrets: Pick<SecretFiles, 'secretStorageReady' | 'readJsonSecret' | 'writeJsonSecret'>,
  now = Date.now,
) {
  let inMemory: unknown = null;

  function read(): PendingRecord | null {
    const kept = secrets.secretStorageReady() ? secrets.readJsonSecret(FILE) : inMemory;
    if (!kept || typeof kept !== 'object') return null;
    const { at, ...fields } = kept as Record<string, unknown>;
    if (typeof at !== 'number' || now() - at > LIFETIME_MS) {
      clear();
      return null;
    }
    const text = (name: keyof PendingRecord) => (typeof fields[name] === 'string' ? (fields[name] as string) : '');
    return { code: text('code'), verifier: text('verifier'), state: text('state'), accountId: text('accountId') };
  }

  function keep(record: object | null) {
    inMemory = record;
    if (secrets.secretStorageReady()) secrets.writeJsonSecret(FILE, record);
  }
  const clear = () => keep(null);

  return {
    read,
    clear,
    /** Changes the given fields and leaves the others. */
    write: (given: Partial<PendingRecord>) => keep({ ...(read() ?? NOTHING), ...given, at: now() }),
  };
}
