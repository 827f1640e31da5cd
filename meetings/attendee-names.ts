/** Finds out who takes part in a meeting, from calendar events and the titles of call windows. */

import { couldBeSpeakerName, nameAsSaid, nameKey, uniqueNames } from '../core/person-names';
import { nameFromEmail } from './member-name';

type Person = { displayName?: string; name?: string; email?: string; address?: string };

/** Returns the name that is given for a person, or else the one in their email address. */
export function personName({ displayName, name, email, address }: Person): string {
  const known = email || address || '';
  return nameAsSaid(displayName || name || '', known) || nameFromEmail(known);
}

type Invited = Person & { self?: boolean; isRoom?: boolean; hasDeclined?: boolean };

/** The addresses of calendars. They can organise events and be invited, but they aren't people. */
const CALENDAR = /@(?:\w+\.)?calendar\.google\.com$/i;

/** Returns each person once. Entries for the same address are merged, because one of them can lack the name. */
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
  attendeesOmitted?: boolean;
};

/** Stands for the people whom Google doesn't name. It counts as a group, so nobody's words appear under this name. */
const OTHERS = 'Everyone else';

/**
 * Leaves out the `creator`, who may have made the entry for somebody else. A creator who takes part is also an
 * attendee.
 */
const peopleOfGoogle = ({ organizer, attendees = [] }: GoogleEvent, ownName: string) =>
  peopleAmong([
    organizer ?? {},
    ...attendees.map(({ resource, responseStatus, ...person }) => ({
      ...person,
      isRoom: resource,
      hasDeclined: responseStatus === 'declined',
    })),
  ]).map((person) => (person.self ? { ...person, displayName: person.displayName || ownName } : person));

/**
 * Returns who takes part. If Google knows only the user's address, the user gets `ownName`. Of more than a hundred people,
 * Google names only the user and the organiser. Without `OTHERS`, the organiser would seem to have said everything.
 */
export function fromGoogleEvent(event: GoogleEvent, ownName = ''): string[] {
  const names = namesOfPresent(peopleOfGoogle(event, ownName));
  return event.attendeesOmitted ? [...names, OTHERS] : names;
}

/** Returns the user's own name in the event; empty if the event doesn't say. */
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

/**
 * Returns who takes part. The user is recognised by the address and gets `ownName`, because the company may use another
 * name for them.
 */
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
/** "Haddad, Omar (IT)" is one person, but "Dana Levi, Noa Adler" are two. */
const LAST_NAME_FIRST = /^[^,;&]+, [^ ,;&]+(?: [([].*)?$/;
const NO_NAMES = /^(?:whatsapp(?: call)?|(?:voice|video) call)$/i;

/** Returns the people in a list from the title of a window. */
export function peopleListed(list: string): string[] {
  if (NO_NAMES.test(list.trim())) return [];
  const names = LAST_NAME_FIRST.test(list) ? [list] : list.split(/\s*[,;&]\s*| and /i);
  return uniqueNames(names.map((name) => nameAsSaid(name)));
}

/**
 * Returns the names in the title of a window. If the title shows the subject of a meeting, it returns that, though it
 * is unlikely to be a person.
 */
export function namesFromWindowTitle(title: string): string[] {
  const head = HEADS.map((pattern) => title.trim().match(pattern)?.[1]).find((found) => found !== undefined) ?? '';
  const people = head
    .trim()
    .replace(/^(?:meeting|call) with /i, '')
    .replace(/ and \d+ others$/i, '');
  return peopleListed(people);
}

/** Teams calls a call between people "Meeting with Dana Levi". Any other call has the name of its meeting. */
const NAMES_MEETING = /^(?!(?:meeting|call) with ).*\| ?Microsoft Teams/i;

/** The same without subjects. Otherwise, a voice without a name could be called "Design review". */
export const peopleInWindowTitle = (title: string) =>
  NAMES_MEETING.test(title) ? [] : namesFromWindowTitle(title).filter(couldBeSpeakerName);
