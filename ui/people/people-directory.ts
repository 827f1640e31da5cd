import type { AccountStatus } from '../../account/account-status';
import { withoutRepeats } from '../../core/person-names';
import { bridge } from '../bridge';
import { httpsUrlOrEmpty } from '../links';
import { selfDisplayName } from './person-names';

/** A name and the picture of a person. The same person may have several entries, with different names. */
export type PeopleDirectoryEntry = { email: string; name: string; avatar: string };

type Contact = { email: string; realName: string; displayName: string; avatar: string };

const MOST_LOOKUPS = 4;

/** Slack's answers for this connection. Screens are created at every visit, and must not ask for everybody again. */
const slackAnswers = { of: '', byName: new Map<string, Contact[]>() };

async function slackPeople(names: readonly string[], userId: string): Promise<PeopleDirectoryEntry[]> {
  const connection = await bridge()
    .slackStatus()
    .catch(() => null);
  const owner = JSON.stringify([userId, connection]);
  if (slackAnswers.of !== owner) Object.assign(slackAnswers, { of: owner, byName: new Map() });
  const { byName } = slackAnswers;

  const contacts: Contact[] = [];
  const waiting = [...names];
  const lookUp = async () => {
    for (let name = waiting.shift(); name !== undefined; name = waiting.shift()) {
      try {
        const found = byName.get(name) ?? ((await bridge().slackContacts(name)) as Contact[]);
        byName.set(name, found);
        contacts.push(...found);
      } catch {
        // This person has no picture for now. The next visit asks again.
      }
    }
  };
  await Promise.all(Array.from({ length: MOST_LOOKUPS }, lookUp));

  return contacts
    .filter(({ avatar }) => avatar)
    .flatMap(({ email, avatar, realName, displayName }) =>
      [...new Set([realName, displayName])].filter(Boolean).map((name) => ({ email, name, avatar })),
    );
}

/** Returns what the account, its workspace and Slack know of the named people. */
export async function loadPeopleDirectory(
  names: readonly string[],
  account: AccountStatus | null,
): Promise<PeopleDirectoryEntry[]> {
  const self =
    account?.signedIn && account.avatar
      ? [{ email: account.email ?? '', name: selfDisplayName(account), avatar: account.avatar }]
      : [];
  const asked = [...new Set(names.map((name) => name.trim()).filter(Boolean))];
  if (!asked.length) return self;
  const [members, contacts] = await Promise.all([
    bridge()
      .workspaceMembers()
      .catch(() => []),
    slackPeople(asked, account?.userId ?? ''),
  ]);
  return [...self, ...members, ...contacts];
}

const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
const nameInAddress = (email: string) =>
  (email.split('@')[0] ?? '')
    .split(/[._+-]+/)
    .filter(Boolean)
    .map(capitalised)
    .join(' ');

const key = (text: string | null | undefined) => text?.trim().toLowerCase() ?? '';

type Pictures = { byAddress: Map<string, string>; byName: Map<string, string> };

/** The pictures in each directory. An agenda shows thousands of people, so a directory is only read once. */
const picturesOf = new WeakMap<readonly PeopleDirectoryEntry[], Pictures>();

function readPictures(directory: readonly PeopleDirectoryEntry[]): Pictures {
  const pictures: Pictures = { byAddress: new Map(), byName: new Map() };
  // Goes backwards, so that the first of several entries for a person wins.
  for (const { email, name, avatar } of directory.toReversed()) {
    const picture = httpsUrlOrEmpty(avatar);
    if (!picture) continue;
    pictures.byAddress.set(key(email), picture);
    for (const known of [name, nameInAddress(email ?? '')]) pictures.byName.set(key(known), picture);
  }
  picturesOf.set(directory, pictures);
  return pictures;
}

/** Returns the picture of the person with this name or address, or an empty text. */
export function lookupAvatar(name: string, directory: readonly PeopleDirectoryEntry[]) {
  const wanted = key(name);
  if (!wanted) return '';
  const { byAddress, byName } = picturesOf.get(directory) ?? readPictures(directory);
  return (wanted.includes('@') ? byAddress : byName).get(wanted) ?? '';
}

/** Returns one or two letters that stand for a person without a picture. */
export function initialsFor(name: string) {
  const words = (name.split('@')[0] ?? '').split(/[.\s_-]+/).filter(Boolean);
  const [first, second] = words.map((word) => Array.from(word));
  if (!first) return '?';
  return (second ? `${first[0]}${second[0]}` : first.slice(0, 2).join('')).toUpperCase();
}

/** Merges lists of names. Each name appears once, in its first spelling. */
export const mergeNameLists = (...lists: (readonly string[] | undefined)[]) =>
  withoutRepeats(lists.flatMap((list = []) => list.map((name) => name.trim()).filter(Boolean)));
