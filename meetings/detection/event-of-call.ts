/** Decides to which event of the calendars a call belongs. */

import { searchKey } from '../../core/search-key';
import { MEET_CODE } from '../outside-services';
import type { CallWindow } from './call-windows';
import type { Call } from './calls';
import { EARLY_MS, isSameAddress, isSameEvent, isUnderWay, type PlannedMeeting } from './planned-meetings';
import { cleanMeetingName } from './prompt-texts';

/** Why a call can belong to an event, the most certain reason first. `room`: the event has no link. */
const REASONS = ['name', 'program', 'room'] as const;
export type EventOfCall = { event: PlannedMeeting; reason: (typeof REASONS)[number] };

/** How long before its start most people join at the earliest. A call that was open before that may be another one. */
const JOINED_EARLY_MS = 5 * 60_000;
/** How long after its start most people have joined. */
const LATE_MS = 15 * 60_000;
const JOINED_BEFORE_MS = { name: EARLY_MS, program: JOINED_EARLY_MS, room: 2 * 60_000 };

const MEET_NAMED = new RegExp(String.raw`\b${MEET_CODE}\b`, 'i');
/** Returns the code that a meeting in Google Meet has in its link, and often in its title. */
export const meetCodeOf = ({ joinUrl, title }: Pick<CallWindow, 'joinUrl' | 'title'>) =>
  (MEET_NAMED.exec(`${joinUrl} ${title}`)?.[0] ?? '').toLowerCase();

/** Undefined if the links don't show it: outside of Google Meet, a meeting can have several addresses. */
function hasSameLink(event: PlannedMeeting, call: CallWindow): boolean | undefined {
  const [planned, open] = [meetCodeOf(event), meetCodeOf(call)];
  if (planned && open) return planned === open;
  return (event.joinUrl && isSameAddress(event.joinUrl, call.joinUrl)) || undefined;
}

/** Services that name their calls after the event or the caller. */
const NAMED_CALLS: CallWindow['app'][] = ['teams', 'meet', 'whatsapp'];

/** Whether a text contains the name of this person, in any order and spelling. */
export const namesPerson = (text: string, person: string) =>
  searchKey(person)
    .split(' ')
    .every((word) => searchKey(text).includes(word));

function reasonFor(event: PlannedMeeting, call: CallWindow): EventOfCall['reason'] | undefined {
  const [planned = '', name = ''] = [event.title, call.title].map((title) => searchKey(cleanMeetingName(title)));
  const isLinked = hasSameLink(event, call);
  if (isLinked || (name !== '' && name === planned)) return 'name';
  // A user who has declined an event is in a different call.
  if (isLinked === false || event.needsCall) return;
  const isNamedAlike = !name || planned.includes(name) || name.includes(planned);
  // Calls between two people often have the name of the other one.
  const isWithPerson = event.attendees.length === 2 && event.attendees.some((person) => namesPerson(name, person));
  if (NAMED_CALLS.includes(call.app) && !isNamedAlike && !isWithPerson) return;
  if (event.joinKind === call.app) return 'program';
  return event.joinKind ? undefined : 'room';
}

/** Whether the call was opened about when the event began, so that it's probably the event's own. */
export function isOwnCall({ event, reason }: EventOfCall, openedAt: number): boolean {
  const lateMs = openedAt - event.startsAt;
  if (reason === 'name') return lateMs >= -EARLY_MS;
  return reason === 'program' && lateMs >= -JOINED_EARLY_MS && lateMs <= LATE_MS;
}

/** Tells how unlikely the user is to join the event now: 0, or 1 if they have recorded it, or 2 if they have declined it. */
export type Doubts = (event: PlannedMeeting) => number;

/** Sorts the events that begin about at this time to the front, because most people join then. */
export const byDistance = (openedAt: number) => (one: PlannedMeeting, other: PlannedMeeting) =>
  Math.abs(one.startsAt - openedAt) - Math.abs(other.startsAt - openedAt);

type Circumstances = {
  now: number;
  /** Since when this is certainly the same call. All calls in Zoom look the same. */
  sameSince: number;
  doubtsAbout: Doubts;
};

/**
 * Returns the event of an open call. Once it has one, it only gets another if that has its link or name, or if it may be
 * the next call in the same window.
 */
export function eventOfCall(
  { window, match: current, titles, openedAt }: Call,
  planned: PlannedMeeting[],
  { now, sameSince, doubtsAbout }: Circumstances,
): EventOfCall | undefined {
  const isNew = titles.size === 0;

  function mayGet({ event, reason }: EventOfCall): boolean {
    if (current && isSameEvent(event, current.event)) return true;
    // An event without a link is in a room, unless the user joins a call as it begins.
    if (reason === 'room') return isNew && doubtsAbout(event) === 0;
    if (isNew || (reason === 'name' && current?.reason !== 'name')) return true;
    if (!current) return sameSince >= event.startsAt - EARLY_MS;
    const isOver = current.event.endsAt <= now;
    return isOver && now >= event.startsAt && sameSince >= event.startsAt - JOINED_EARLY_MS;
  }

  const fitting = planned.flatMap((event) => {
    const reason = window && reasonFor(event, window);
    const isNear = reason && isUnderWay(event, now, JOINED_BEFORE_MS[reason]);
    return isNear && mayGet({ event, reason }) ? { event, reason } : [];
  });
  // The reason counts most, then whether the event begins soon, and then what the user has answered (0 to 2).
  const doubts = ({ event, reason }: EventOfCall) =>
    REASONS.indexOf(reason) * 10 + (event.startsAt - now > JOINED_EARLY_MS ? 3 : 0) + doubtsAbout(event);
  // While only the microphone showed the call, its event was just a guess.
  const [best = isNew ? undefined : current] = fitting.sort(
    (one, other) => doubts(one) - doubts(other) || byDistance(openedAt)(one.event, other.event),
  );
  return best;
}
