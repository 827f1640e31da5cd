/** Who takes part in a meeting, as calendar events and the titles of call windows tell. */

import { canBePerson, uniqueNames } from '../core/person-names';
import { nameFromEmail } from './member-name';

type Person = { displayName?: string; name?: string; email?: string; address?: string };

/** The name somebody has given, else the one that the address spells out. */
export const personName = ({ displayName, name, email, address }: Person) =>
  (displayName || name || '').trim() || nameFromEmail(email || address || '');

type GooglePerson = { displayName?: string; email?: string; self?: boolean };
type GoogleEvent = {
  creator?: GooglePerson;
  organizer?: GooglePerson;
  attendees?: (GooglePerson & { resource?: boolean; responseStatus?: string })[];
};

const peopleAmong = ({ attendees = [] }: GoogleEvent) => attendees.filter(({ resource }) => !resource);

export const fromGoogleEvent = (event: GoogleEvent) =>
  uniqueNames([event.creator ?? {}, event.organizer ?? {}, ...peopleAmong(event)].map(personName));

/** The user's own name in the event; empty when the event doesn't tell. */
export function selfNameFromGoogle(event: GoogleEvent): string {
  const self = [...peopleAmong(event), event.organizer].find((person) => person?.self);
  return self ? personName(self) : '';
}

type OutlookPerson = { emailAddress?: { name?: string; address?: string }; type?: string };

export const fromOutlookEvent = ({
  organizer,
  attendees = [],
}: {
  organizer?: OutlookPerson;
  attendees?: OutlookPerson[];
}) => {
  const people = attendees.filter(({ type }) => type !== 'resource');
  return uniqueNames([organizer, ...people].map((person) => personName(person?.emailAddress ?? {})));
};

const HEADS = [
  /^(.*?)\s*\|\s*Microsoft Teams/i,
  /^(?:meeting|call) with (.*)$/i,
  /^(.*?)\s*[-–—|:]\s*(?:(?:group )?(?:voice|video) call|WhatsApp(?: Web)?)/i,
];
const NO_NAMES = /^(?:whatsapp|(?:voice|video) call)$/i;

/** A window titled with the subject of a meeting yields that subject; it is no likely name of a person. */
export function namesFromWindowTitle(title: string): string[] {
  const head = HEADS.map((pattern) => title.trim().match(pattern)?.[1]).find((found) => found !== undefined) ?? '';
  const people = head
    .trim()
    .replace(/^(?:meeting|call) with /i, '')
    .replace(/ and \d+ others$/i, '');
  return NO_NAMES.test(people) ? [] : uniqueNames(people.split(/\s*[,;&]\s*| and /i));
}

/** Without subjects: a voice that is left without a name would get "Design review". */
export const peopleInWindowTitle = (title: string) => namesFromWindowTitle(title).filter(canBePerson);
