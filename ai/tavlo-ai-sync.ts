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
  /** A fresh record from the service; null when none was really read, for then nothing is known. */
  readAccess: () => Promise<TavloAiAccess | null>;
};

/**
 * Lets the settings follow what the service says of Tavlo AI's switch. "Work offline" is not among them: it begins and
 * ends with the user's own click.
 */
export function createTavloAiSync({ settings, readAccess, ...accounts }: Outside) {
  function followTavloAi(access: TavloAiAccess) {
    if (access.signedIn === false) return;
    const flags = flagsFromTavloAi(access.enabled);
    const { tavloAiOn, builtInLocalModel } = settings.current();
    if (flags.tavloAiOn === tavloAiOn && flags.builtInLocalModel === builtInLocalModel) return;
    // Without a local model, working offline would leave no AI at all.
    settings.forAccount().save(flags);
  }

  /** What the service is about to say of one user never becomes a setting of the next. */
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
