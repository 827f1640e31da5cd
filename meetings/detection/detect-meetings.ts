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
import type { PutAside } from './put-aside';
import { recordedSince } from './recorded-meeting';

const LOOK_EVERY_MS = 15_000;
/** A question about a meeting that is over is a nuisance, so then we look more often. */
const LOOK_WHILE_ASKING_MS = 3_000;

type Outside = {
  settings: () => Pick<Settings, 'meetingDetect' | 'meetingAutoRecord'>;
  /** Whether a recorder is open, about to open, or records. */
  recorderIsUp: () => boolean;
  /** What the open recorder was told; nothing any more while it saves that. */
  capturedNow: () => RecorderOptions | null;
  /** Saves what is being recorded, and answers once the next recorder can open. */
  endCapture: () => Promise<void>;
  mayAsk: () => boolean;
  isUnlocked: () => boolean;
  /** Asks the account service whether the program is still locked. */
  refreshUnlock: () => Promise<unknown>;
  findSignals: () => Promise<FoundSignals>;
  /** Null when the question could not be shown anywhere. A running meeting would have to end for this one. */
  ask: (signal: MeetingSignal, answers: PromptAnswers, running: RecorderOptions | null) => { close(): void } | null;
  /** Answers whether a recorder has opened. */
  record: (signal: MeetingSignal) => Promise<boolean>;
  /** Of the account in use. */
  putAside: () => PutAside;
  now: () => number;
};

type Prompt = {
  signal: MeetingSignal;
  mine: PutAside;
  /** The recorded meeting that would end for this one. */
  running: RecorderOptions | null;
  isOpen: boolean;
  close(): void;
};

/**
 * Looks for meetings, and asks about one at a time. While one is recorded, only the call of another one counts: it would
 * go into the same recording.
 */
export function createMeetingDetection(outside: Outside) {
  const { settings, recorderIsUp, isUnlocked, findSignals, putAside, now } = outside;
  let prompt: Prompt | null = null;
  let starting = false;
  /** What the open recorder is for. The rest from it begins when that closes. */
  let recorded: (ReturnType<typeof recordedSince> & { mine: PutAside; running: RecorderOptions | null }) | null = null;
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
    recorded ??= { ...recordedSince(at, undefined, signalOfRecorder(running).key), mine: putAside(), running };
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
    // Whoever has said "Not now" to a call, and then records it, has said nothing about the next one.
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

  /** The call that somebody is in comes before a meeting that may not have begun. */
  function nextToAsk(signals: MeetingSignal[], mine: PutAside): MeetingSignal | undefined {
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
    // The next recording can begin between two looks.
    if (running ? running !== recorded?.running : !recorderIsUp()) putRecordedAside();
    const found = running ? await learnRecorded(running) : undefined;
    if (prompt || !mayAsk()) return;
    if (!isUnlocked()) await outside.refreshUnlock();
    if (!isUnlocked()) return;
    const mine = putAside();
    const { signals, windowsKnown } = found ?? (await findSignals());
    if (windowsKnown) answeredCalls.look(signals);
    // Looking can take seconds, in which a recorder may have opened, or another account come with its own calendars.
    if (prompt || !mayAsk() || !isUnlocked() || putAside() !== mine) return;
    const next = nextToAsk(signals, mine);
    if (next) askAbout(next, mine);
  }

  /** Answers whether the question still stood. */
  function end(question: Prompt): boolean {
    const stood = question.isOpen;
    question.isOpen = false;
    if (prompt === question) prompt = null;
    return stood;
  }

  function askAbout(asked: MeetingSignal, mine: PutAside) {
    const running = runningMeeting();
    const question: Prompt = { signal: asked, mine, running, isOpen: true, close: () => {} };
    const answers: PromptAnswers = {
      start() {
        if (end(question)) void record(question);
      },
      dismiss() {
        const { signal } = question;
        if (!end(question)) return;
        // Whoever lets a recording go on for this event has said so for all of it.
        if (running) mine.snooze(signal, restUntil(signal, now()));
        else answeredCalls.wasDeclined(signal, mine.snooze(signal, snoozeUntil(signal, now())));
      },
      disable() {
        const { signal } = question;
        // An event stays unwanted, wherever it is moved to.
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
      // What has begun since then was not asked about.
      if (running && [running, null].includes(outside.capturedNow())) {
        await outside.endCapture();
        putRecordedAside();
      }
      if (await outside.record(signal)) {
        recorded = { ...recordedSince(now(), signal), mine, running: runningMeeting() };
      }
    } finally {
      starting = false;
    }
  }

  /** Takes the question away when its meeting has gone, or when somebody records without having answered it. */
  function watch(watched: Prompt) {
    let presence = PRESENT;
    let looking = false;
    const watching = setInterval(async () => {
      if (prompt !== watched) return clearInterval(watching);
      // The recording will show whether the event was meant. One that would have ended for it has ended by itself.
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

  /** Anyone who joins early is asked before the event is due. It has the same name, or the call has none. */
  function learnEvent(asked: Prompt, signals: MeetingSignal[]) {
    const { source, windowKey, title } = asked.signal;
    if (source !== 'window') return;
    const event = signals.find((signal) => signal.source === 'both' && signal.windowKey === windowKey && !signal.call);
    const name = cleanMeetingName(title);
    if (event && (!name || name === cleanMeetingName(event.title))) asked.signal = event;
  }

  /** A question without a call stands back for a call, and comes again after it. */
  function giveWay(asked: Prompt, signals: MeetingSignal[]) {
    const { signal, mine } = asked;
    const record = suppressionFrom(signal, null);
    const call = nextToAsk(signals, mine);
    if (!call?.windowKey || !mayAsk() || signals.some((each) => each.windowKey && sameMeeting(each, record))) return;
    takeAway(asked);
    askAbout(call, mine);
  }

  /**
   * Counts as "Not now" for a call, which may only be out of sight. Of an event nothing was said: it is over, has been
   * moved or stands back for a call. Nor was it of a recording that would get two meetings.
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

    /** The program is locked or quits: the question goes, which counts as "Not now". */
    closeMeetingPrompt() {
      prompt?.close();
      // What is cut off here goes on outside, and the next start asks about the rest.
      if (!recorderIsUp()) putRecordedAside();
    },
  };
}
