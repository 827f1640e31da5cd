import type { RecorderOptions } from '../../capture/recorder/recorder-messages';
import { isCalledAlike, type MeetingSignal, signalOfRecorder, timeOf } from './meeting-signals';
import { EARLY_MS } from './prompt-rules';

/** Somebody who forgets "Stop" has the first minutes of the next meeting in the recording. It is asked about all the same. */
const TOO_LITTLE_MS = 5 * 60_000;

type Begun = { signal: MeetingSignal; at: number };

/** Finds out what a recording is for, from all that goes on while it runs. */
export function recordedSince(from: number, chosen?: MeetingSignal) {
  const begun = new Map<string, Begun>();
  /** The calls that were there first. What comes after them is something else. */
  let firstCalls: MeetingSignal[] = [];

  /** A user who has recorded the meeting they were asked about has said nothing about others. */
  const isOfIt = ({ key, windowKey }: MeetingSignal) =>
    !chosen || key === chosen.key || (windowKey !== undefined && windowKey === chosen.windowKey);

  function learn(signals: MeetingSignal[], now: number) {
    for (const signal of signals.filter(isOfIt)) {
      const at = signal.start ? timeOf(signal.start) : (begun.get(signal.key)?.at ?? now);
      // A call that is out of sight for a moment is still that of its event.
      if (signal.windowKey || !begun.has(signal.key)) begun.set(signal.key, { signal, at });
    }
    if (firstCalls.length === 0) firstCalls = signals.filter((signal) => signal.windowKey && isOfIt(signal));
  }
  if (chosen) learn([chosen], from);

  return {
    learn,
    mayStillShow: (now: number) => now - from <= EARLY_MS,

    /**
     * Whether this is surely the call of another event. The recorded one may have been joined before its event was near,
     * stand in two calendars, or go on behind a link that the next one has as well.
     */
    isOther({ ownCall, ...event }: MeetingSignal, running: RecorderOptions): boolean {
      const found = firstCalls.length > 0 ? firstCalls : [...begun.values()].map(({ signal }) => signal);
      // Whoever has recorded an event from the agenda has said which, whatever else was open.
      const recorded = [signalOfRecorder(running), ...(running.calendarEventId && !chosen ? [] : found)];
      const isRecorded = (one: MeetingSignal) =>
        one.key === event.key ||
        one.windowKey === event.windowKey ||
        (ownCall && isCalledAlike(one, ownCall)) ||
        (one.calendarProvider !== event.calendarProvider && isCalledAlike(one, event));
      return ownCall !== undefined && !recorded.some(isRecorded);
    },

    /** The meetings that were recorded. Of a call, the recording counts for what was planned to begin by then. */
    until(now: number): { meetings: MeetingSignal[]; startsBy: number } {
      const startsBy = Math.max(from, Math.min(from + EARLY_MS, now - TOO_LITTLE_MS));
      const meetings = [...begun.values()].filter(({ at }) => at <= startsBy).map(({ signal }) => signal);
      return { meetings, startsBy };
    },
  };
}
