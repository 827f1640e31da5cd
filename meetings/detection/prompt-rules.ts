/** When a meeting that was found may be asked about, and when its question has outlived it. */

import { type MeetingSignal, type Suppression, sameMeeting, suppressionFrom, timeOf } from './meeting-signals';

const SNOOZE_MS = 60 * 60_000;
/** How long a meeting must be missing before its question goes away: listings flicker. */
const LOST_AFTER_MS = 6_000;
/** The same for a call that may only be out of sight, behind another tab of the browser. */
export const CALL_OVER_AFTER_MS = 5 * 60_000;
/** How long before its hour people join a meeting. */
export const EARLY_MS = 15 * 60_000;

/** How long the call may be missing. One that has outlived its hour is not waited for. */
export const lostAfterMs = ({ inBrowser, end }: MeetingSignal, now: number) =>
  inBrowser && !(end && timeOf(end) < now) ? CALL_OVER_AFTER_MS : LOST_AFTER_MS;

/** Whether this can be a meeting that the user has not put aside. */
export function shouldPrompt(signal: MeetingSignal, suppressions: readonly Suppression[], now: number): boolean {
  if (signal.needsCall && signal.source === 'calendar') return false;
  const current = suppressions.filter(({ until }) => until === null || until > now);
  return !current.some((record) => sameMeeting(signal, record));
}

/** Until when "Not now" holds. Nobody goes on asking about a meeting in a room, or about the last minutes of another. */
export function snoozeUntil({ physical, end }: MeetingSignal, now: number): number | null {
  if (physical) return null;
  const [until, endsAt] = [now + SNOOZE_MS, timeOf(end)];
  return Math.abs(endsAt - until) <= EARLY_MS ? endsAt + EARLY_MS : until;
}

/**
 * The user has answered about this meeting. An event that begins later is another one; until then it can be the same,
 * whose call was joined early.
 */
export const latestStart = ({ start }: MeetingSignal, now: number) => (start ? timeOf(start) : now + EARLY_MS);

/** Until when nobody asks about a meeting that was recorded until now. */
export const restUntil = ({ end }: MeetingSignal, now: number) => Math.max(now + SNOOZE_MS, timeOf(end) || 0);

/** A question about a call window needs that window; one about a calendar event anything that speaks for the event. */
export function promptStillPresent(prompted: MeetingSignal, signals: MeetingSignal[]): boolean {
  const record = suppressionFrom(prompted, null);
  const counting = prompted.source === 'calendar' ? signals : signals.filter(({ windowKey }) => windowKey);
  return counting.some((signal) => sameMeeting(signal, record));
}

export type Presence = { missingSince: number; misses: number };
export const PRESENT: Presence = { missingSince: 0, misses: 0 };

export function trackPresence(
  before: Presence,
  present: boolean,
  now: number,
  lostAfterMs = LOST_AFTER_MS,
): Presence & { lost: boolean } {
  if (present) return { ...PRESENT, lost: false };
  const misses = before.misses + 1;
  const missingSince = before.misses > 0 ? before.missingSince : now;
  return { misses, missingSince, lost: misses >= 2 && now - missingSince >= lostAfterMs };
}
