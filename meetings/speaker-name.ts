import type { AccountStatus } from '../account/account-status';
import { personName } from './attendee-names';

export type SpeakerNames = ReturnType<typeof createSpeakerNames>;

type Outside = {
  accountStatus: () => Promise<AccountStatus>;
  /** Returns the user's name on this computer; empty if there is none. */
  userFullName: () => Promise<string>;
};

/** Finds out the name of the user. */
export function createSpeakerNames({ accountStatus, userFullName }: Outside) {
  async function accountSelfName(): Promise<string> {
    const status = await accountStatus().catch(() => null);
    if (!status?.signedIn) return '';
    return personName({ displayName: status.displayName, email: status.email });
  }

  const systemFullName = async (): Promise<string[]> => [await userFullName().catch(() => '')].filter(Boolean);

  return {
    accountSelfName,
    systemFullName,
    /** Returns "You" if no name is known. */
    localSpeakerName: async (): Promise<string> => (await accountSelfName()) || (await systemFullName())[0] || 'You',
  };
}

export const isNamed = (name: string | undefined): name is string => Boolean(name) && name !== 'You';
