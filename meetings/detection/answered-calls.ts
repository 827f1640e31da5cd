import { isIdentified, isStillThere, type MeetingSignal, type Suppression } from './meeting-signals';
import { lostAfterMs, PRESENT, type Presence, trackPresence } from './prompt-rules';
import { cleanMeetingName } from './prompt-texts';

/** A call in a browser may only be out of sight, but hardly for so long. */
const BREAK_MS = 30 * 60_000;
const DAY_MS = 24 * 60 * 60_000;

type Answered = { record: Suppression; presence: Presence; lostAfterMs: number; end: (since: number) => void };

/** Follows the calls that somebody has recorded or declined. Of many only the program is known, and the next is another. */
export function createAnsweredCalls(now: () => number) {
  let calls: Answered[] = [];

  return {
    /** Once it has gone, the next call in its program is asked about, also when that is the next half of its event. */
    wasRecorded(signal: MeetingSignal, record: Suppression) {
      const end = () => {
        if (!isIdentified(record)) record.until = now();
        else record.callIsOver = true;
      };
      const breakMs = signal.inBrowser && isIdentified(record) ? BREAK_MS : lostAfterMs(signal, now());
      calls.push({ record, presence: PRESENT, lostAfterMs: breakMs, end });
    },

    /**
     * Once it has gone, it can't have been what is planned for later, nor what else is called in its program. Without an
     * event, all that is known is its name, and whoever rings again tomorrow has it as well.
     */
    wasDeclined(signal: MeetingSignal, record: Suppression) {
      const end = (since: number) => {
        if (record.startsBy != null) record.startsBy = Math.min(since, record.startsBy);
        // "Not now" holds for whatever may be the same call.
        if (record.until !== null && !record.isNamed) return;
        record.app = '';
        if (!record.calendarKey) record.until ??= since + DAY_MS;
        if (!cleanMeetingName(signal.title)) record.key = record.windowKey = '';
      };
      calls.push({ record, presence: PRESENT, lostAfterMs: lostAfterMs(signal, now()), end });
    },

    look(signals: MeetingSignal[]) {
      calls = calls.filter((call) => {
        const { record } = call;
        // An event stands in the calendar until its hour is over, whether anybody is in its call or not.
        const counting = record.windowKey ? signals.filter(({ windowKey }) => windowKey) : signals;
        const there = counting.find((signal) => isStillThere(signal, record));
        // A call that goes on over its hour is known by its window alone.
        if (there?.ownCall && !record.windowKey) record.windowKey = there.windowKey ?? '';
        const present = there !== undefined;
        const { lost, ...presence } = trackPresence(call.presence, present, now(), call.lostAfterMs);
        call.presence = presence;
        if (lost) call.end(presence.missingSince);
        return !lost;
      });
    },
  };
}
