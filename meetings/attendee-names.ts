/** Who takes part in a meeting, as calendar events and the titles of call windows tell. */

import { canTakePart, nameAsSaid, nameKey, uniqueNames } from '../core/person-names';
import { nameFromEmail } from './member-name';

type Person = { displayName?: string; name?: string; email?: string; address?: string };

/** The name somebody has given, else the one that the address spells out. */
export function personName({ displayName, name, email, address }: Person): string {
  const known = email || address || '';
  return nameAsSaid(displayName || name || '', known) || nameFromEmail(known);
}

type Invited = Person & { self?: boolean; isRoom?: boolean; hasDeclined?: boolean };

/** A calendar can organise events and be invited, but nobody speaks for it. */
const CALENDAR = /@(?:\w+\.)?calendar\.google\.com$/i;

/** Each once: an entry can lack the name that another one has for the same address. */
function peopleAmong(invited: Invited[]): Invited[] {
  const people = new Map<string, Invited>();
  for (const one of invited) {
    const address = one.email || one.address || '';
    const key = (address || one.displayName || one.name || '').toLowerCase();
    if (!one.isRoom && !CALENDAR.test(address)) people.set(key, { ...people.get(key), ...one });
  }
  return [...people.values()];
}

const namesOfPresent = (people: Invited[]) =>
  uniqueNames(people.filter(({ hasDeclined }) => !hasDeclined).map(personName));

type GooglePerson = { displayName?: string; email?: string; self?: boolean };
type GoogleEvent = {
  organizer?: GooglePerson;
  attendees?: (GooglePerson & { resource?: boolean; responseStatus?: string })[];
};

/** Without its `creator`, who may have made the entry for somebody else. Whoever comes as well is also an attendee. */
const peopleOfGoogle = ({ organizer, attendees = [] }: GoogleEvent, ownName: string) =>
  peopleAmong([
    organizer ?? {},
    ...attendees.map(({ resource, responseStatus, ...person }) => ({
      ...person,
      isRoom: resource,
      hasDeclined: responseStatus === 'declined',
    })),
  ]).map((person) => (person.self ? { ...person, displayName: person.displayName || ownName } : person));

/** The user has the given name where Google knows only the address. */
export const fromGoogleEvent = (event: GoogleEvent, ownName = '') => namesOfPresent(peopleOfGoogle(event, ownName));

/** The user's own name in the event; empty when the event doesn't tell. */
export function selfNameFromGoogle(event: GoogleEvent, ownName = ''): string {
  const self = peopleOfGoogle(event, ownName).find((person) => person.self);
  return self ? personName(self) : '';
}

type OutlookPerson = {
  emailAddress?: { name?: string; address?: string };
  type?: string;
  status?: { response?: string };
};

type OutlookEvent = { organizer?: OutlookPerson; attendees?: OutlookPerson[] };

/** The user is known by the address. The company's name for them needn't be the one that they have here. */
export function fromOutlookEvent({ organizer, attendees = [] }: OutlookEvent, ownAddress = '', ownName = '') {
  const people = peopleAmong(
    [organizer ?? {}, ...attendees].map(({ emailAddress, type, status }) => ({
      ...emailAddress,
      isRoom: type === 'resource',
      hasDeclined: status?.response === 'declined',
    })),
  );
  const isSelf = ({ address }: Person) => ownAddress !== '' && nameKey(address ?? '') === nameKey(ownAddress);
  return namesOfPresent(people.map((person) => (isSelf(person) ? { ...person, displayName: ownName } : person)));
}

const HEADS = [
  /^(.*?)\s*\|\s*Microsoft Teams/i,
  /^(?:meeting|call) with (.*)$/i,
  /^(.*?)\s*[-–—|:]\s*(?:(?:group )?(?:voice|video) call|WhatsApp(?: Web)?)/i,
];
/** "Haddad, Omar (IT)" is one person, as "Dana Levi, Noa Adler" are not. */
const LAST_NAME_FIRST = /^[^,;&]+, [^ ,;&]+(?: [([].*)?$/;
const NO_NAMES = /^(?:whatsapp(?: call)?|(?:voice|video) call)$/i;

/** The people of a list as windows write it. */
export function peopleListed(list: string): string[] {
  if (NO_NAMES.test(list.trim())) return [];
  const names = LAST_NAME_FIRST.test(list) ? [list] : list.split(/\s*[,;&]\s*| and /i);
  return uniqueNames(names.map((name) => nameAsSaid(name)));
}

/** A window titled with the subject of a meeting yields that subject; it is no likely name of a person. */
export function namesFromWindowTitle(title: string): string[] {
  const head = HEADS.map((pattern) => title.trim().match(pattern)?.[1]).find((found) => found !== undefined) ?? '';
  const people = head
    .trim()
    .replace(/^(?:meeting|call) with /i, '')
    .replace(/ and \d+ others$/i, '');
  return peopleListed(people);
}

/** A call between people is "Meeting with Dana Levi" in Teams. Any other one has the name of its meeting. */
const NAMES_MEETING = /^(?!(?:meeting|call) with ).*\| ?Microsoft Teams/i;

/** Without subjects: a voice that is left without a name would get "Design review". */
export const peopleInWindowTitle = (title: string) =>
  NAMES_MEETING.test(title) ? [] : namesFromWindowTitle(title).filter(canTakePart);
