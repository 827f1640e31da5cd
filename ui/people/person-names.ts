import type { AccountStatus } from '../../account/account-status';
import { personName } from '../../meetings/attendee-names';

/** The label of the user's own voice in transcripts. */
const SELF_SPEAKER_LABEL = 'You';

/** Returns the signed-in user's name. If the account has none, it is derived from the address. */
export function selfDisplayName(account: AccountStatus | null | undefined) {
  return account?.signedIn ? personName(account) : '';
}

/** Replaces "You: " with the user's name where it starts a paragraph. */
export function replaceSelfSpeaker(text: string, name: string) {
  if (!name || name === SELF_SPEAKER_LABEL) return text;
  return text.replace(/(^|\n[ \t\r]*\n)You: /g, (_, before) => `${before}${name}: `);
}

export const selfLabelToName = (label: string, name: string) => (label === SELF_SPEAKER_LABEL && name ? name : label);
