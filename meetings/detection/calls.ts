/**
 * Follows the calls that the user is in. Each has a beginning, an end, and an event if it is planned. Tavlo recognises
 * calls by their windows. The microphones show that one goes on behind another tab, or that the next one has begun in
 * the same window.
 */

import type { CallWindow } from './call-windows';
import {
  byDistance,
  type Doubts,
  type EventOfCall,
  eventOfCall,
  isOwnCall,
  meetCodeOf,
  namesPerson,
} from './event-of-call';
import { dueSignals, type MeetingSignal, signalOf } from './meeting-signals';
import { isSameEvent, isUnderWay, type PlannedMeeting } from './planned-meetings';
import { CALL_OVER_AFTER_MS } from './prompt-rules';
import { cleanMeetingName } from './prompt-texts';

/**
 * A program's call that is missing for longer than this was opened again. Tavlo looks every 15 seconds, and a single
 * listing can lack the call by mistake.
 */
const REOPENED_AFTER_MS = 40_000;
/** The same for a call in a browser, while its event goes on. It may only be behind another tab. */
const BREAK_MS = 30 * 60_000;

export type Call = {
  /** What its window shows, or has shown last. Missing if Tavlo only hears that there is a call. */
  window?: CallWindow;
  /** The keys of all titles that its window has had. */
  titles: Set<string>;
  /** The event to which it belongs, and why. */
  match?: EventOfCall;
  openedAt: number;
  /** When its window or its microphone was last in use. */
  seenAt: number;
  /** Whether its window is open now. */
  isVisible: boolean;
};

/** What Tavlo finds when it looks for meetings. */
export type Sight = {
  planned: PlannedMeeting[];
  /** Undefined if the system doesn't list the open windows in time. Tavlo then goes on with those of the last look. */
  windows: CallWindow[] | undefined;
  /** The streams from microphones to other programs. Undefined while it doesn't matter, so Tavlo hasn't looked. */
  microphones: string[] | undefined;
};

export function createCalls(now: () => number) {
  let calls: Call[] = [];
  /**
   * The stream from a microphone that was opened last, and the call that uses it. Programs that always listen have
   * opened theirs before.
   */
  let microphone: { stream: string; since: number; call?: Call } | undefined;
  /**
   * Whether one stream has ended and another has begun since the last look. Then the user is in the next call. A program
   * that closes its stream while the user is muted opens the next one later.
   */
  let isReplaced = false;
  let knownStreams: string[] = [];
  /** The time of the current look. */
  let at = 0;

  function open(window?: CallWindow): Call {
    const call = { window, titles: new Set<string>(), openedAt: at, seenAt: at, isVisible: false };
    calls.push(call);
    return call;
  }

  const isEventOver = ({ match }: Call) => match !== undefined && match.event.endsAt <= at;

  /** Notices that another program has begun to listen to a microphone, or has stopped. */
  function listen(streams: string[] | undefined) {
    const isInUse = microphone !== undefined && streams?.includes(microphone.stream) === true;
    const newStream = streams?.findLast((one) => !knownStreams.includes(one));
    isReplaced = newStream !== undefined && microphone !== undefined && !isInUse;
    knownStreams = streams ?? knownStreams;
    if (newStream) {
      // If the open call still uses the last stream, the new one is that of the next call, whose page is in another tab.
      const isOfNext = isInUse && microphone?.call?.isVisible;
      microphone = { stream: newStream, since: at, call: isOfNext ? open() : undefined };
    } else if (!isInUse) microphone = undefined;
  }

  /** Whether this window shows a call that Tavlo knows. It may have been missing for a while. */
  function isSame(call: Call, window: CallWindow): boolean {
    // Before the user joins, the page of a call already uses the microphone.
    if (!call.window) return call === microphone?.call && at - call.openedAt <= CALL_OVER_AFTER_MS;
    if (!call.titles.has(window.key) && !hasSimilarTitle(call.window, window)) return false;
    const { match, seenAt } = call;
    const isOver = isEventOver(call);
    // In Zoom, the next call can follow within seconds, and looks the same. Only its stream is another one.
    if (call.isVisible) return window.inBrowser || !isOver || !isReplaced;
    if (!window.inBrowser) return at - seenAt <= REOPENED_AFTER_MS && !(microphone && microphone.since > seenAt);
    // In a browser, the call may only have been behind another tab. It may be missing for long if something besides its
    // program shows that it's the same, and if the user hasn't joined another call there since.
    const goesOn = match ? !isOver : meetCodeOf(window) !== '';
    // If the same person calls again, the title is the same, but the call uses the microphone anew.
    const isNamed = cleanMeetingName(window.title) !== '' && !(microphone && microphone.since > seenAt);
    const isFollowed = calls.some((other) => other.window?.app === window.app && other.openedAt > seenAt);
    return at - seenAt <= ((goesOn || isNamed) && !isFollowed ? BREAK_MS : CALL_OVER_AFTER_MS);
  }

  /** Finds the call of each open window, and opens those that are new. */
  function recognise(windows: CallWindow[]) {
    const shown = new Map<Call, CallWindow>();
    for (const window of windows) {
      const free = calls.filter((call) => !shown.has(call) && isSame(call, window));
      shown.set(free.findLast(({ titles }) => titles.has(window.key)) ?? free.at(-1) ?? open(window), window);
    }
    for (const call of calls) {
      call.window = shown.get(call) ?? call.window;
      call.isVisible = shown.has(call);
      if (call.isVisible) call.seenAt = at;
    }
  }

  /**
   * Some programs close the microphone while the user is muted, and open another stream later. Returns the hidden call
   * that has probably gone on meanwhile. If its event is over or another one begins, the user is rather in the next call.
   */
  function callAfterMute(planned: PlannedMeeting[]): Call | undefined {
    const isHidden = ({ window, seenAt }: Call) => window?.inBrowser !== false && at - seenAt <= CALL_OVER_AFTER_MS;
    const last = calls.findLast(isHidden);
    if (last && isEventOver(last)) return;
    const begins = (event: PlannedMeeting) => !event.needsCall && isOwnCall({ event, reason: 'program' }, at);
    const next = planned.find((event) => begins(event) && !isSameEvent(event, last?.match?.event));
    return next ? undefined : last;
  }

  /**
   * Describes a call that only its microphone shows. It may be behind another tab, or Tavlo may never have seen it. Then
   * Tavlo only asks if an event is due.
   */
  function signalsOfHidden(call: Call, planned: PlannedMeeting[], doubtsAbout: Doubts): MeetingSignal[] {
    if (call.window) return [signalOf(call)];
    const due = planned.filter((event) => isUnderWay(event, at) && !event.needsCall);
    due.sort((one, other) => doubtsAbout(one) - doubtsAbout(other) || byDistance(call.openedAt)(one, other));
    const own = due.find((event) => isOwnCall({ event, reason: 'program' }, call.openedAt));
    if (own) call.match = { event: own, reason: 'program' };
    return call.match || due.some((event) => doubtsAbout(event) === 0) ? [signalOf(call)] : [];
  }

  /** Returns the meetings that the user can be in: the calls or, if there are none, the events that are due. */
  return function follow({ planned, windows, microphones }: Sight, doubtsAbout: Doubts): MeetingSignal[] {
    at = now();
    calls = calls.filter(({ seenAt }) => at - seenAt <= BREAK_MS);
    listen(microphones);
    if (windows) recognise(windows);
    if (microphone) {
      microphone.call ??= calls.findLast(({ isVisible }) => isVisible) ?? callAfterMute(planned) ?? open();
      microphone.call.seenAt = at;
    }
    const visible = calls.filter(({ isVisible }) => isVisible);
    for (const call of visible) {
      const sameSince = call === microphone?.call ? microphone.since : at;
      call.match = eventOfCall(call, planned, { now: at, sameSince, doubtsAbout });
      if (call.window) call.titles.add(call.window.key);
    }
    if (visible.length > 0) return visible.map(signalOf);
    return microphone?.call ? signalsOfHidden(microphone.call, planned, doubtsAbout) : dueSignals(planned, at);
  };
}

/** Whether both titles can be those of one call. The title changes if somebody joins or leaves. */
function hasSimilarTitle(before: CallWindow, now: CallWindow): boolean {
  const [one, other] = [meetCodeOf(before), meetCodeOf(now)];
  if (one && other) return one === other;
  return before.app === now.app && now.people.some((person) => namesPerson(before.title, person));
}
