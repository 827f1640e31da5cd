import type { Settings } from '../../core/settings-values';
import type { FoundSignals } from './find-signals';
import { type MeetingSignal, type Suppression, sameMeeting } from './meeting-signals';
import type { PromptAnswers } from './prompt-panel';
import {
  CALL_OVER_AFTER_MS,
  PRESENT,
  type Presence,
  promptStillPresent,
  restUntil,
  shouldPrompt,
  snoozeUntil,
  trackPresence,
} from './prompt-rules';
import type { PutAside } from './put-aside';

const LOOK_EVERY_MS = 15_000;
/** A question about a meeting that is over is a nuisance, so then we look more often. */
const LOOK_WHILE_ASKING_MS = 3_000;

type Outside = {
  settings: () => Pick<Settings, 'meetingDetect' | 'meetingAutoRecord'>;
  /** Whether a recorder is open, about to open, or records. */
  recorderIsUp: () => boolean;
  recordsMeeting: () => boolean;
  mayAsk: () => boolean;
  isUnlocked: () => boolean;
  /** Asks the account service whether the program is still locked. */
  refreshUnlock: () => Promise<unknown>;
  findSignals: () => Promise<FoundSignals>;
  /** Null when the question could not be shown anywhere. */
  ask: (signal: MeetingSignal, answers: PromptAnswers) => { close(): void } | null;
  /** Answers whether a recorder has opened. */
  record: (signal: MeetingSignal) => Promise<boolean>;
  /** Of the account in use. */
  putAside: () => PutAside;
  now: () => number;
};

type Prompt = { signal: MeetingSignal; close(): void };

/** Looks for meetings while nothing is recorded, and asks about one at a time. */
export function createMeetingDetection(outside: Outside) {
  const { settings, recorderIsUp, isUnlocked, findSignals, putAside, now } = outside;
  let prompt: Prompt | null = null;
  let starting = false;
  /** What the open recorder is for: all that went on when it began. The rest from it begins when that closes. */
  let recorded: { signals: MeetingSignal[]; mine: PutAside } | null = null;
  let resting: { record: Suppression; presence: Presence }[] = [];

  function mayAsk(): boolean {
    const { meetingDetect, meetingAutoRecord } = settings();
    const wanted = meetingDetect !== false || meetingAutoRecord === 'audio' || meetingAutoRecord === 'video';
    return wanted && !prompt && !starting && !recorderIsUp() && outside.mayAsk();
  }

  function restFromRecorded() {
    if (!recorded) return;
    const { signals, mine } = recorded;
    for (const signal of signals) {
      resting.push({ record: mine.add(signal, restUntil(signal, now())), presence: PRESENT });
    }
    recorded = null;
  }

  /** Of many calls only the program is known: once the recorded one has gone, the next one there is another. */
  function endRests(signals: MeetingSignal[]) {
    resting = resting.filter((rest) => {
      const present = signals.some((signal) => sameMeeting(signal, rest.record));
      const { lost, ...presence } = trackPresence(rest.presence, present, now(), CALL_OVER_AFTER_MS);
      rest.presence = presence;
      if (lost) rest.record.until = now();
      return !lost;
    });
  }

  async function look() {
    if (outside.recordsMeeting()) recorded ??= { mine: putAside(), signals: (await findSignals()).signals };
    else if (!recorderIsUp()) restFromRecorded();
    if (!mayAsk()) return;
    if (!isUnlocked()) await outside.refreshUnlock();
    if (!isUnlocked()) return;
    const mine = putAside();
    const { signals, windowsKnown } = await findSignals();
    if (windowsKnown) endRests(signals);
    // Looking can take seconds, in which a recorder may have opened, or another account come with its own calendars.
    if (!mayAsk() || !isUnlocked() || putAside() !== mine) return;
    const suppressions = mine.all();
    const found = signals.find((signal) => shouldPrompt(signal, suppressions, now()));
    if (found) askAbout(found, mine);
  }

  function askAbout(signal: MeetingSignal, mine: PutAside) {
    const end = () => {
      if (prompt?.signal === signal) prompt = null;
    };
    const shown = outside.ask(signal, {
      start() {
        end();
        void record(signal, mine);
      },
      dismiss() {
        end();
        mine.snooze(signal, snoozeUntil(signal, now()));
      },
      disable() {
        end();
        mine.add(signal, null);
      },
    });
    if (!shown) return;
    prompt = { signal, close: shown.close };
    watch(prompt);
  }

  async function record(signal: MeetingSignal, mine: PutAside) {
    starting = true;
    try {
      if (await outside.record(signal)) recorded = { signals: [signal], mine };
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
      if (recorderIsUp()) return watched.close();
      if (looking) return;
      looking = true;
      try {
        const { signals, windowsKnown } = await findSignals();
        const present = promptStillPresent(watched.signal, signals);
        if (!present && !windowsKnown) return;
        const { lost, ...next } = trackPresence(presence, present, now());
        presence = next;
        // Closing it counts as "Not now". The call may only be out of sight.
        if (lost && prompt === watched) watched.close();
      } catch (error) {
        console.error('tavlo: meeting detection', error);
      } finally {
        looking = false;
      }
    }, LOOK_WHILE_ASKING_MS);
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
      restFromRecorded();
    },
  };
}
