import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';
import { isIdentified, type MeetingSignal, type Suppression, suppressionFrom } from './meeting-signals';
import { latestStart } from './prompt-rules';

const DAY_MS = 24 * 60 * 60_000;

type Outside = { accountHome: () => string; now: () => number };

/**
 * Remembers the meetings that a user must not be asked about. Those with a link or an id are also saved for the next
 * start. A call of which only the program is known isn't saved, because it would suppress all questions about that
 * program.
 */
function suppressedMeetingsIn(home: string, now: () => number) {
  const path = join(home, 'meetings-put-aside.json');
  const isCurrent = ({ until }: Suppression) => until === null || until > now();
  const stored = () => ((readJsonRecord(path)?.meetings ?? []) as Suppression[]).filter(isCurrent);
  let known = stored();

  return {
    all(): Suppression[] {
      known = known.filter(isCurrent);
      return known;
    },
    /**
     * For "Not now", which is forgotten when Tavlo quits. Like `add`, this returns the record, so that the caller can
     * change it later.
     */
    snooze(signal: MeetingSignal, until: number | null): Suppression {
      const record = suppressionFrom(signal, until, latestStart(signal, now()));
      known.push(record);
      return record;
    },
    /** `until: null` means forever, and `startsBy: null` that the event can be moved to any time. */
    add(signal: MeetingSignal, { until, startsBy }: { until: number | null; startsBy: number | null }): Suppression {
      const record = suppressionFrom(signal, until, startsBy);
      known.push(record);
      if (!isIdentified(record)) return record;
      const { calendarKey, meetCode, joinUrl, start } = record;
      const names = { calendarKey, meetCode, joinUrl, app: '', windowKey: '', key: '', start, startsBy };
      const meetings = [...stored(), { ...names, until: until ?? now() + DAY_MS }];
      try {
        mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
        writeStateFileSync(path, JSON.stringify({ meetings }));
      } catch (error) {
        console.warn('tavlo: a meeting that was put aside could not be noted', error);
      }
      return record;
    },
  };
}

export type SuppressedMeetings = ReturnType<typeof suppressedMeetingsIn>;

/**
 * Returns a function that finds what the current account has put aside. Code that waits must keep its result, because
 * the account may change meanwhile.
 */
export function createSuppressedMeetings({ accountHome, now }: Outside): () => SuppressedMeetings {
  const ofHomes = new Map<string, SuppressedMeetings>();
  return () => {
    const home = accountHome();
    const known = ofHomes.get(home) ?? suppressedMeetingsIn(home, now);
    ofHomes.set(home, known);
    return known;
  };
}
