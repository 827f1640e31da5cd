import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';
import { fingerprintOf } from './key-files';

/** Keys are stored as fingerprints. */
type AccountRecord = {
  /** Every master key that this account may have received from the account service. */
  known: string[];
  /** The key that the service keeps for the account, and since when, as far as this computer knows. */
  kept?: string;
  keptSince?: string | null;
};

export type RecoveryRecord = ReturnType<typeof createRecoveryRecord>;

/**
 * Remembers which keys this computer has sent to the account service or received from it. The service keeps one master
 * key for each account, and only tells since when. If that key isn't in this record, it may be the last one that opens
 * somebody's recordings.
 */
export function createRecoveryRecord(userDataFolder: string) {
  const path = join(userDataFolder, 'recovery-keys.json');
  const read = () => (readJsonRecord(path) ?? {}) as Record<string, AccountRecord | undefined>;
  const knownTo = (account: AccountRecord | undefined) => (Array.isArray(account?.known) ? account.known : []);

  function write(accounts: ReturnType<typeof read>) {
    mkdirSync(userDataFolder, { recursive: true, mode: 0o700 });
    writeStateFileSync(path, `${JSON.stringify(accounts, null, 2)}\n`);
  }

  return {
    /** False until accounts have their own master keys. In earlier versions, they shared one. */
    exists: () => existsSync(path),
    begin(accountIds: string[], sharedKey: Buffer | null) {
      const known = sharedKey ? [fingerprintOf(sharedKey)] : [];
      write(Object.fromEntries(accountIds.map((accountId) => [accountId, { known }])));
    },

    noteKept(accountId: string, key: Buffer, keptSince: string | null) {
      const accounts = read();
      const kept = fingerprintOf(key);
      const known = [...new Set([...knownTo(accounts[accountId]), kept])];
      try {
        write({ ...accounts, [accountId]: { known, kept, keptSince } });
      } catch (error) {
        // The key then counts as that of another computer, so it is never replaced by mistake.
        console.warn('tavlo: what the account service keeps could not be noted', error);
      }
    },

    /** Whether the service has kept this key for the account since the given time. */
    isKept(accountId: string, since: string | null, key: Buffer): boolean {
      const { kept, keptSince = null } = read()[accountId] ?? {};
      return kept === fingerprintOf(key) && since === keptSince;
    },

    /** Whether other accounts may have this key too, and could open everything that was encrypted with it. */
    isKnownToOthers(accountId: string, key: Buffer): boolean {
      return Object.entries(read()).some(
        ([other, account]) => other !== accountId && knownTo(account).includes(fingerprintOf(key)),
      );
    },
  };
}
