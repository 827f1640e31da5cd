import type { AccountStatus } from '../account/account-status';

/** The storage key which tells that an account has been shown around on this computer. */

const onboardingKey = (identity: string) => `tavlo.onboarding.${identity}`;

/** Returns everything by which the account may have been remembered: its ids and addresses, in all of its entries. */
export function accountIdentities(account: AccountStatus | null): string[] {
  if (!account) return [];
  const { userId, email, accounts = [] } = account;
  const own = accounts.filter((entry) => !userId || entry.userId === userId || entry.active);
  const identities = [{ userId, email }, ...own]
    .flatMap((entry) => [entry.userId, entry.email])
    .map((identity) => identity?.trim() ?? '')
    .map((identity) => (identity.includes('@') ? identity.toLowerCase() : identity));
  return [...new Set(identities.filter(Boolean))];
}

export function hasSeenOnboarding(identities: readonly string[]) {
  try {
    return identities.some((identity) => localStorage.getItem(onboardingKey(identity)) === '1');
  } catch {
    return false; // Without storage, every window shows the first steps once.
  }
}

export function rememberOnboardingSeen(identities: readonly string[]) {
  try {
    for (const identity of identities) localStorage.setItem(onboardingKey(identity), '1');
  } catch {
    // Without storage, this can't be remembered.
  }
}

/** Recording needs access to the screen and, if a working one is connected, to the microphone. The camera can wait. */
export const permissionsReady = (screen: string, microphone: string) =>
  screen === 'granted' && ['granted', 'missing', 'unusable'].includes(microphone);
