import type { RecorderOptions } from '../../capture/recorder/recorder-messages';
import type { Settings } from '../../core/settings-values';
import { createAnsweredCalls } from './answered-calls';
import type { FoundSignals } from './find-signals';
import { isIdentified, type MeetingSignal, sameMeeting, signalOfRecorder, suppressionFrom } from './meeting-signals';
import type { PromptAnswers } from './prompt-panel';
import {
  lostAfterMs,
  PRESENT,
  promptStillPresent,
  restUntil,
  shouldPrompt,
  snoozeUntil,
  trackPresence,
} from './prompt-rules';
import { cleanMeetingName } from './prompt-texts';
import { trackRecordedMeetings } from './recorded-meeting';
import type { SuppressedMeetings } from './suppressed-meetings';

const LOOK_EVERY_MS = 15_000;
/** More often while a question is open, so that it disappears soon after its meeting has ended. */
const LOOK_WHILE_ASKING_MS = 3_000;

type Outside = {
  settings: () => Pick<Settings, 'meetingDetect' | 'meetingAutoRecord'>;
  /** Whether a recorder is open, about to open, or records. */
  recorderIsUp: () => boolean;
  /** Returns the options of the open recorder, or null once it is saving. */
  capturedNow: () => RecorderOptions | null;
  /** Saves what is being recorded, and resolves once the next recorder can open. */
  endCapture: () => Promise<void>;
  mayAsk: () => boolean;
  isUnlocked: () => boolean;
  /** Asks the account service whether the program is still locked. */
  refreshUnlock: () => Promise<unknown>;
  findSignals: () => Promise<FoundSignals>;
  /**
   * Returns null if the question couldn't be shown anywhere. `running` is the meeting whose recording would end for
   * this one.
   */
  ask: (signal: MeetingSignal, answers: PromptAnswers, running: RecorderOptions | null) => { close(): void } | null;
  /** Opens a recorder, and returns whether that worked. */
  record: (signal: MeetingSignal) => Promise<boolean>;
  /** Returns the meetings that the current account has put aside. */
  suppressedMeetings: () => SuppressedMeetings;
  now: () => number;
};

type Prompt = {
  signal: MeetingSignal;
  mine: SuppressedMeetings;
  /** The meeting whose recording would end for this one. */
  running: RecorderOptions | null;
  isOpen: boolean;
  close(): void;
};

/**
 * Looks for meetings, and asks about one at a time. While a meeting is being recorded, it only asks about calls of
 * other meetings, because they would end up in the same recording.
 */
export function createMeetingDetection(outside: Outside) {
  const { settings, recorderIsUp, isUnlocked, findSignals, suppressedMeetings, now } = outside;
  let prompt: Prompt | null = null;
  let starting = false;
  /** What the open recorder records. When the recorder closes, the user isn't asked about that meeting for a while. */
  let recorded:
    | (ReturnType<typeof trackRecordedMeetings> & { mine: SuppressedMeetings; running: RecorderOptions | null })
    | null = null;
  const answeredCalls = createAnsweredCalls(now);

  function mayAsk(): boolean {
    const { meetingDetect, meetingAutoRecord } = settings();
    const wanted = meetingDetect !== false || meetingAutoRecord === 'audio' || meetingAutoRecord === 'video';
    return wanted && !starting && (!recorderIsUp() || runningMeeting() !== null) && outside.mayAsk();
  }

  function runningMeeting(): RecorderOptions | null {
    const captured = outside.capturedNow();
    return captured?.meeting ? captured : null;
  }

  async function learnRecorded(running: RecorderOptions): Promise<FoundSignals | undefined> {
    const at = now();
    recorded ??= {
      ...trackRecordedMeetings(at, undefined, signalOfRecorder(running).key),
      mine: suppressedMeetings(),
      running,
    };
    const { mayStillShow, learn, follow } = recorded;
    if (!mayStillShow(at) && !mayAsk()) return;
    const found = await findSignals();
    if (mayStillShow(at)) learn(found.signals, at);
    if (found.windowsKnown) follow(found.signals, now());
    return found;
  }

  function putRecordedAside() {
    if (!recorded) return;
    const { mine, until } = recorded;
    recorded = null;
    const { meetings, startsBy } = until(now());
    // If the user has said "Not now" to a call and then recorded it, that answer doesn't cover the next call.
    for (const record of mine.all()) {
      const isSnoozed = record.until !== null && !isIdentified(record);
      if (isSnoozed && meetings.some((signal) => sameMeeting(signal, record))) record.until = now();
    }
    for (const signal of meetings) {
      answeredCalls.wasRecorded(
        signal,
        mine.add(signal, restUntil(signal, now()), signal.start ? undefined : startsBy),
      );
    }
  }

  /**
   * Returns the meeting to ask about next. A call that the user is in comes before an event that may not have begun.
   */
  function nextToAsk(signals: MeetingSignal[], mine: SuppressedMeetings): MeetingSignal | undefined {
    const suppressions = mine.all();
    const running = runningMeeting();
    const open = signals
      .flatMap((signal) => (signal.call ? [signal, signal.call] : [signal]))
      .filter((signal) => shouldPrompt(signal, suppressions, now()))
      .filter((signal) => !running || recorded?.isLater(signal) || recorded?.isOther(signal, running));
    return open.find(({ windowKey }) => windowKey) ?? open[0];
  }

  async function look() {
    const running = runningMeeting();
    // The next recording can begin between two checks.
    if (running ? running !== recorded?.running : !recorderIsUp()) putRecordedAside();
    const found = running ? await learnRecorded(running) : undefined;
    if (prompt || !mayAsk()) return;
    if (!isUnlocked()) await outside.refreshUnlock();
    if (!isUnlocked()) return;
    const mine = suppressedMeetings();
    const { signals, windowsKnown } = found ?? (await findSignals());
    if (windowsKnown) answeredCalls.look(signals);
    // Looking can take seconds. Meanwhile, a recorder may have opened, or the account may have changed.
    if (prompt || !mayAsk() || !isUnlocked() || suppressedMeetings() !== mine) return;
    const next = nextToAsk(signals, mine);
    if (next) askAbout(next, mine);
  }

  /** Closes a question, and returns whether it was still open. */
  function end(question: Prompt): boolean {
    const stood = question.isOpen;
    question.isOpen = false;
    if (prompt === question) prompt = null;
    return stood;
  }

  function askAbout(asked: MeetingSignal, mine: SuppressedMeetings) {
    const running = runningMeeting();
    const question: Prompt = { signal: asked, mine, running, isOpen: true, close: () => {} };
    const answers: PromptAnswers = {
      start() {
        if (end(question)) void record(question);
      },
      dismiss() {
        const { signal } = question;
        if (!end(question)) return;
        // If the user lets the current recording go on, this is valid for the whole event.
        if (running) mine.snooze(signal, restUntil(signal, now()));
        else answeredCalls.wasDeclined(signal, mine.snooze(signal, snoozeUntil(signal, now())));
      },
      disable() {
        const { signal } = question;
        // A declined event isn't offered again, even if it is moved to another time.
        if (end(question)) answeredCalls.wasDeclined(signal, mine.add(signal, null, signal.start ? null : undefined));
      },
    };
    const shown = outside.ask(asked, answers, running);
    if (!shown || !question.isOpen) return;
    question.close = shown.close;
    prompt = question;
    watch(question);
  }

  async function record({ signal, mine, running }: Prompt) {
    starting = true;
    try {
      // Only ends the recording that the question was about, and not one that has begun since.
      if (running && [running, null].includes(outside.capturedNow())) {
        await outside.endCapture();
        putRecordedAside();
      }
      if (await outside.record(signal)) {
        recorded = { ...trackRecordedMeetings(now(), signal), mine, running: runningMeeting() };
      }
    } finally {
      starting = false;
    }
  }

  /** Removes a question when its meeting has ended, or when the user starts to record without answering it. */
  function watch(watched: Prompt) {
    let presence = PRESENT;
    let looking = false;
    const watching = setInterval(async () => {
      if (prompt !== watched) return clearInterval(watching);
      // The user has started to record, or the recording that would have ended for this meeting is over. An event
      // doesn't count as declined then, because it may be what the user records.
      if (watched.running ? runningMeeting() !== watched.running : recorderIsUp()) {
        return takeAway(watched, !watched.signal.start);
      }
      if (looking) return;
      looking = true;
      try {
        const { signals, windowsKnown } = await findSignals();
        if (prompt !== watched) return;
        if (windowsKnown) answeredCalls.look(signals);
        learnEvent(watched, signals);
        const present = promptStillPresent(watched.signal, signals);
        if (!present && !windowsKnown) return;
        const { lost, ...next } = trackPresence(presence, present, now(), lostAfterMs(watched.signal, now()));
        presence = next;
        if (lost) return takeAway(watched);
        const hasNoCall = present ? watched.signal.source === 'calendar' : presence.misses > 1;
        if (hasNoCall) giveWay(watched, signals);
      } catch (error) {
        console.error('tavlo: meeting detection', error);
      } finally {
        looking = false;
      }
    }, LOOK_WHILE_ASKING_MS);
  }

  /**
   * If the user joins a call early, the question comes before the event is due. Once it is, the question becomes one
   * about the event, if both have the same name or the call has none.
   */
  function learnEvent(asked: Prompt, signals: MeetingSignal[]) {
    const { source, windowKey, title } = asked.signal;
    if (source !== 'window') return;
    const event = signals.find((signal) => signal.source === 'both' && signal.windowKey === windowKey && !signal.call);
    const name = cleanMeetingName(title);
    if (event && (!name || name === cleanMeetingName(event.title))) asked.signal = event;
  }

  /**
   * Replaces a question about an event without a call when there is a call to ask about. The event's question comes
   * back afterwards.
   */
  function giveWay(asked: Prompt, signals: MeetingSignal[]) {
    const { signal, mine } = asked;
    const record = suppressionFrom(signal, null);
    const call = nextToAsk(signals, mine);
    if (!call?.windowKey || !mayAsk() || signals.some((each) => each.windowKey && sameMeeting(each, record))) return;
    takeAway(asked);
    askAbout(call, mine);
  }

  /**
   * Removes a question. For a call this counts as "Not now", because the call may only be hidden. For an event it
   * doesn't count as an answer: the event is over, was moved, or makes way for a call. The same is true if another
   * meeting was being recorded.
   */
  function takeAway(question: Prompt, isDeclined = question.signal.source !== 'calendar' && !question.running) {
    if (!isDeclined) end(question);
    question.close();
  }

  return {
    start() {
      const tick = () => void look().catch((error) => console.error('tavlo: meeting detection', error));
      setInterval(tick, LOOK_EVERY_MS);
      tick();
    },

    /** Removes the question when Tavlo is locked or quits. This counts as "Not now". */
    closeMeetingPrompt() {
      prompt?.close();
      // The meeting of a recording that is cut off here still goes on, so the next start asks about the rest of it.
      if (!recorderIsUp()) putRecordedAside();
    },
  };
}
