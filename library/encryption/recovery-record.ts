import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';
import { fingerprintOf } from './key-files';

/** All keys appear here by their fingerprints. */
type AccountRecord = {
  /** Every master key that this account has had from the account service, or may have had. */
  known: string[];
  /** The one that the service keeps for it now, as far as it was given from here or came from there, and since when. */
  kept?: string;
  keptSince?: string | null;
};

export type RecoveryRecord = ReturnType<typeof createRecoveryRecord>;

/**
 * What the account service was given from this computer, or has given it. It keeps one master key for each account and
 * says no more than since when: one that is not in this record may be the last key to somebody's recordings.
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
    /** False until accounts have had master keys of their own. */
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
        // The key then counts as another computer's, which is on the safe side.
        console.warn('tavlo: what the account service keeps could not be noted', error);
      }
    },

    /** Whether this is the key that the service keeps for the account since then. */
    isKept(accountId: string, since: string | null, key: Buffer): boolean {
      const { kept, keptSince = null } = read()[accountId] ?? {};
      return kept === fingerprintOf(key) && since === keptSince;
    },

    /** Whether other accounts can open what this key has wrapped. */
    isKnownToOthers(accountId: string, key: Buffer): boolean {
      return Object.entries(read()).some(
        ([other, account]) => other !== accountId && knownTo(account).includes(fingerprintOf(key)),
      );
    },
  };
}
