import type { AccountStatus } from '../account/account-status';

/** Which accounts have been shown around on this computer. */

const onboardingKey = (identity: string) => `tavlo.onboarding.${identity}`;

/** Everything the account may have been remembered by: its id and address, and those of its other entries. */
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

export function isShownAround(identities: readonly string[]) {
  try {
    return identities.some((identity) => localStorage.getItem(onboardingKey(identity)) === '1');
  } catch {
    return false; // storage may be refused; then the first steps show once in every window
  }
}

export function rememberShownAround(identities: readonly string[]) {
  try {
    for (const identity of identities) localStorage.setItem(onboardingKey(identity), '1');
  } catch {
    // As above.
  }
}

/** Recording needs the screen and the microphone, if there is one that works; the camera can wait. */
export const permissionsReady = (screen: string, microphone: string) =>
  screen === 'granted' && ['granted', 'missing', 'unusable'].includes(microphone);
