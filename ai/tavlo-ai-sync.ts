import { sameAccount } from '../account/same-account';
import type { SettingsStore } from '../core/settings-values';
import type { BlockReason } from './ai-gate';
import { flagsFromTavloAi } from './ai-privacy';

/** What the hosted AI service says about the user. */
export type TavloAiAccess = {
  enabled: boolean;
  reason?: string;
  storesSummaries?: boolean;
  signedIn?: boolean;
  /** Why it may not be asked now. */
  offline?: BlockReason;
};

type Outside = Parameters<typeof sameAccount>[0] & {
  settings: Pick<SettingsStore, 'current' | 'forAccount'>;
  /** Asks the service for the current state. Null if it could not be read, because then nothing is known. */
  readAccess: () => Promise<TavloAiAccess | null>;
};

/**
 * Updates the settings when the service says that the user has switched Tavlo AI on or off. "Work offline" never
 * changes this way, but only by the user's own click.
 */
export function createTavloAiSync({ settings, readAccess, ...accounts }: Outside) {
  function followTavloAi(access: TavloAiAccess) {
    if (access.signedIn === false) return;
    const flags = flagsFromTavloAi(access.enabled);
    const { tavloAiOn, builtInLocalModel } = settings.current();
    if (flags.tavloAiOn === tavloAiOn && flags.builtInLocalModel === builtInLocalModel) return;
    settings.forAccount().save(flags);
  }

  /** Ignores the answer if the account has changed meanwhile, so that it doesn't become a setting of the next user. */
  async function followAccess<Access extends TavloAiAccess | null>(asked: Promise<Access>): Promise<Access> {
    const unchanged = sameAccount(accounts);
    const access = await asked;
    if (access && unchanged()) followTavloAi(access);
    return access;
  }

  return {
    followAccess,
    /** Never fails: until the service says otherwise, everything stays as it is. */
    async syncTavloAiFromServer(): Promise<void> {
      // The next sign-in or start asks again.
      await followAccess(readAccess()).catch(() => {});
    },
  };
}
