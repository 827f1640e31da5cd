import { upperFirst } from '../core/upper-first';

const NOBODY = new Set(['noreply', 'no-reply', 'calendar', 'invite', 'room']);

/** "jane.doe2+work@…" is Jane Doe Work. Addresses that belong to no person give an empty name. */
export function nameFromEmail(address: string, separators = /[._+]+/): string {
  const local = address.split('@')[0]?.trim() ?? '';
  if (NOBODY.has(local.toLowerCase()) || /@(resource|group)\.calendar\.google\.com$/i.test(address.trim())) return '';
  const words = local.split(separators).map((word) => word.replace(/(?<=\p{L}{2})\d+$/u, ''));
  return words.filter(Boolean).map(upperFirst).join(' ');
}

type AccountUser = {
  email: string;
  user_metadata: Partial<Record<'full_name' | 'name' | 'display_name' | 'given_name' | 'family_name', string>>;
};

export function nameFromUser({ email, user_metadata: given }: AccountUser): string {
  const parts = [given.given_name, given.family_name].filter(Boolean).join(' ');
  const written = given.full_name || given.name || given.display_name || parts;
  return written.trim() || nameFromEmail(email);
}

/** Returns a colleague's name. If the profile only has a first name, the fuller name in the address is used. */
export function resolveMemberDisplayName(profileName: string, email: string): string {
  const written = profileName.replace(/\s+/g, ' ').trim();
  const lowered = email.replace(/^[^@]*/, (local) => local.toLowerCase());
  const fromEmail = nameFromEmail(lowered, /[._+-]+/);
  if (!written) return fromEmail;
  const isFirstOf = fromEmail.toLowerCase().startsWith(`${written.toLowerCase()} `);
  return !written.includes(' ') && isFirstOf ? fromEmail : written;
}
