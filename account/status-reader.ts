import { resultIfFast } from './account-service';
import type { AccountStatus, AgeStatus, RememberedAccount } from './account-status';
import {
  type AccountUser,
  hasOwnRefreshToken,
  isOwnAccessToken,
  type PackedSession,
  type UserMetadata,
} from './session-record';
import type { SessionStore } from './session-store';
import type { TokenRefresh } from './token-refresh';

export const SECOND_FACTOR_NEEDED =
  'This account uses an authenticator app. Sign in from the Tavlo app console and enter the code.';

const SIGN_IN_ENDED = 'Your sign-in has ended. Sign in again to see your recordings.';

const RECHECK_INTERVAL_MS = 60_000;

/** What a recheck found; skipped when it could not tell, or when a sign-in or sign-out overtook it. */
type Recheck = { skipped: true } | { skipped: false; unchanged?: true; status: AccountStatus };

type RecheckOptions = {
  isOnline?: () => boolean | Promise<boolean>;
  /** Called only for changes. */
  onStatus?: (status: AccountStatus) => unknown;
};

export type NameFromUser = (user: { email: string; user_metadata: Partial<UserMetadata> }) => string;

type Outside = {
  store: SessionStore;
  tokens: TokenRefresh;
  /** The profile as the account service gives it. */
  readProfile: () => Promise<Record<string, unknown>>;
  nameFromUser: NameFromUser;
  keyringIsLocked: () => boolean;
};

const NEVER_REPORTED = { epoch: -1, fingerprint: '' };

type Finding = { status: AccountStatus; reachedServer: boolean };

export function createStatusReader({ store, tokens, readProfile, nameFromUser, keyringIsLocked }: Outside) {
  /** The status that was reported last. After any sign-in, switch or sign-out, it is reported again. */
  let lastReported = NEVER_REPORTED;
  /** What the service said last, for times when it doesn't answer. Null until its first answer in this run. */
  let lastProfile: { userId: string; profile: Record<string, unknown> } | null = null;
  let timer: NodeJS.Timeout | null = null;

  function accounts(signedInUserId = store.activeUserId()): RememberedAccount[] {
    return store.remembered().map(({ user }) => ({
      userId: user.id,
      email: user.email,
      displayName: nameFromUser(user),
      avatar: user.user_metadata.avatar_url,
      active: user.id === signedInUserId,
    }));
  }

  function signedOut(extra: Partial<AccountStatus> = {}): AccountStatus {
    return { signedIn: false, configured: store.isConfigured(), ...extra, accounts: accounts() };
  }

  /** Without a profile, the status contains only what this computer knows, and no number of captures. */
  function describe({ user }: { user: AccountUser }, answered: Record<string, unknown> | null): AccountStatus {
    const profile = answered ?? {};
    const captures = Number(profile.completedCaptures);
    const secretStorageError = store.secretStorageError();
    return {
      signedIn: true,
      configured: true,
      userId: user.id,
      email: user.email,
      displayName: fullNameOf(profile) || nameFromUser(user),
      avatar: user.user_metadata.avatar_url,
      ...(answered && { completedCaptures: Number.isFinite(captures) && captures > 0 ? Math.floor(captures) : 0 }),
      birthMonth: typeof profile.birthMonth === 'number' ? profile.birthMonth : null,
      birthYear: typeof profile.birthYear === 'number' ? profile.birthYear : null,
      ageStatus: ['adult', 'minor'].includes(String(profile.ageStatus)) ? (profile.ageStatus as AgeStatus) : 'unknown',
      ...(secretStorageError && {
        secretStorageError: 'secret_storage_unavailable' as const,
        keyringIsLocked: keyringIsLocked(),
      }),
      accounts: accounts(user.id),
    };
  }

  /** Returns null if a sign-in, switch or sign-out came in between, because the result would be about another user. */
  async function findOut(): Promise<Finding | null> {
    const epoch = store.epoch();
    let session: PackedSession | null = null;
    const overtaken = () => store.epoch() !== epoch || (session && store.session()?.user.id !== session.user.id);
    try {
      session = await tokens.ensureSession();
      if (overtaken()) return null;
      if (!session) {
        return { status: signedOut(store.hasEnded() ? { error: SIGN_IN_ENDED } : {}), reachedServer: true };
      }

      const unfinished = await hasUnfinishedFactor(session);
      if (overtaken()) return null;
      if (unfinished) {
        await store.end(session);
        return { status: signedOut({ configured: true, error: SECOND_FACTOR_NEEDED }), reachedServer: true };
      }

      let profile: Record<string, unknown> | null = null;
      if (session.user.id && session.access_token) profile = await readProfile().catch(() => null);
      if (overtaken()) return null;
      if (profile) lastProfile = { userId: session.user.id, profile };
      const fullName = fullNameOf(profile ?? {});
      if (fullName && fullName !== session.user.user_metadata.full_name) {
        // Best effort: the next status tries again.
        store.updateUser(session.user.id, { full_name: fullName, display_name: fullName }).catch(() => {});
      }
      return { status: describe(session, profile), reachedServer: profile !== null };
    } catch (error) {
      if (overtaken()) return null;
      const message = error instanceof Error ? error.message : String(error);
      return { status: signedOut({ error: message }), reachedServer: false };
    }
  }

  /** Whether the account asks for a code from an authenticator app that this session never gave. */
  async function hasUnfinishedFactor(pair: { access_token: string; refresh_token: string }): Promise<boolean> {
    if (isOwnAccessToken(pair.access_token) || hasOwnRefreshToken(pair)) return false;
    try {
      const { mfa } = await store.hosted();
      const level = (await mfa?.getAuthenticatorAssuranceLevel?.(pair.access_token))?.data;
      return level?.nextLevel === 'aal2' && level.currentLevel !== 'aal2';
    } catch {
      return false;
    }
  }

  const account = {
    hasUnfinishedFactor,
    signedOut,

    /** Returns the current status. If it can't be found out, the status says why. */
    async status(): Promise<AccountStatus> {
      for (;;) {
        const found = await findOut();
        if (found) return found.status;
      }
    },

    /**
     * Returns a status without waiting for a slow service. It then comes from the saved sign-in, and the next recheck
     * reports what is different. At startup, this doesn't wait for the service at all.
     */
    async statusWithoutWaiting(): Promise<AccountStatus> {
      const exact = account.status();
      await store.hydrateBag();
      const mayWait = lastProfile !== null || !store.isRestored();
      if (mayWait && (await resultIfFast(exact))) return exact;
      const session = (await store.hasCachedSession()) ? store.session() : null;
      if (!session) return exact;
      lastReported = NEVER_REPORTED;
      const profile = lastProfile?.userId === session.user.id ? lastProfile.profile : {};
      const { completedCaptures: _, ...status } = describe(session, profile);
      return status;
    },

    async listAccounts(): Promise<RememberedAccount[]> {
      await store.hydrateBag();
      return accounts();
    },

    async recheckAccount({ isOnline, onStatus }: RecheckOptions = {}): Promise<Recheck> {
      await store.catchUp().catch(() => {}); // the next recheck tries again
      if (isOnline && !(await isOnline())) return { skipped: true };
      const found = await findOut();
      if (!found?.reachedServer) return { skipped: true };
      const { status } = found;
      const report = { epoch: store.epoch(), fingerprint: fingerprintOf(status) };
      if (report.epoch === lastReported.epoch && report.fingerprint === lastReported.fingerprint) {
        return { skipped: false, unchanged: true, status };
      }
      lastReported = report;
      try {
        await onStatus?.(status);
      } catch (error) {
        // Nobody has acted on the change yet, so the next recheck must report it again.
        if (lastReported === report) lastReported = NEVER_REPORTED;
        throw error;
      }
      return { skipped: false, status };
    },

    /** Rechecks at once, and then regularly until `stopRecheck`. */
    startRecheck({ intervalMs, ...options }: RecheckOptions & { intervalMs?: number } = {}) {
      account.stopRecheck();
      const recheck = () => void account.recheckAccount(options).catch(() => {});
      recheck();
      timer = setInterval(recheck, intervalMs && intervalMs > 0 ? intervalMs : RECHECK_INTERVAL_MS);
      timer.unref();
    },

    stopRecheck() {
      if (timer) clearInterval(timer);
      timer = null;
    },
  };
  return account;
}

function fullNameOf(profile: Record<string, unknown>): string {
  return typeof profile.fullName === 'string' ? profile.fullName.trim() : '';
}

function fingerprintOf({ signedIn, userId = '', email = '', accounts = [] }: AccountStatus): string {
  const remembered = accounts.map((account) => account.userId).filter(Boolean);
  return [signedIn ? '1' : '0', userId, email, remembered.sort().join(',')].join('\n');
}

export type StatusReader = ReturnType<typeof createStatusReader>;
