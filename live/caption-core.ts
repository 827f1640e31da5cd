/**
 * Turns the results of a speech engine into caption lines that no longer change. An engine hears the same words several
 * times, each time a little differently. The words that may still change are the open phrase. Each result is only
 * compared with the last lines, so the work doesn't grow with the length of the meeting.
 *
 * To settle a phrase means to turn it into a line that no longer changes. In names, this is also called "commit".
 */

import { dropRedundantRunOnTail, phraseContainedIn, spokenOverlap, spokenWordList } from '../speech/spoken-text';
import type { TranscriptSegment } from '../speech/transcript-segment';
import type { EngineEvent, EngineState } from './caption-engine';
import { appendStreamVerbatimLine, lastSpokenBody, proseAlreadyContains, withNewWords } from './caption-lines';
import {
  extendLivePhrase,
  LIVE_LINE_MAX_CHARS,
  peelLeadingLiveSentence,
  shouldCommitLiveText,
  splitLongLiveCommit,
} from './caption-phrases';
import { newWordsAfter } from './new-words';
import type { StreamTiming } from './stream-timing';

/**
 * Timers can fire slightly early by `Date.now()`. Without this tolerance, the phrase might stay open, because often no
 * other check follows.
 */
const EARLY_TIMER_MS = 50;

type Outside = {
  timing: Pick<StreamTiming, 'commitMs' | 'speechTailMs'>;
  onEvent: (event: EngineEvent) => void;
};

/** New words, with the times at which they were said. */
export type SpokenText = { text: string; startMs: number; endMs: number };

type OpenPhrase = {
  text: string;
  startMs: number;
  /** Only known if the engine reports nothing but new words. Without it, the phrase may repeat settled words. */
  endMs?: number;
};

const NOTHING: OpenPhrase = { text: '', startMs: 0 };

/** A phrase is compared with the last lines that together have this many more words than the phrase. */
const MORE_WORDS = 10;
/** If the open phrase is longer than this and the next result shares no words with it, a new phrase begins. */
const LONG_PHRASE_CHARS = 80;
const MOST_PEELED = 8;
const PIECE_GAP_MS = 500;

const guessedEndMs = (startMs: number, text: string) => startMs + Math.max(500, 120 * text.split(/\s+/).length);

/**
 * Engines that report the same words several times call `applyPartial` with each result. An engine that only reports
 * new words calls `setOpenPhrase` and `settle`.
 */
export function createCaptionCore({ timing, onEvent }: Outside) {
  /** Replaced rather than changed, because callers keep references to them. */
  let segments: readonly TranscriptSegment[] = [];
  let lines: readonly string[] = [];
  /** All lines but the last one, which may still grow. */
  let earlierProse = '';

  let open = NOTHING;
  /** Start of the engine's latest result for the open phrase. */
  let offsetMs = 0;
  let changedAt = 0;

  let isClosed = false;
  /** When the open phrase first changed after it was last shown; 0 if it hasn't changed since. */
  let burstBeganAt = 0;
  let telling: NodeJS.Timeout | undefined;
  let settling: NodeJS.Timeout | undefined;

  // --- Settled lines ------------------------------------------------------------------------------------------------------

  /** Returns the last lines that together have `MORE_WORDS` more words than the phrase. */
  function linesNear(phrase: string): string[] {
    let wanted = spokenWordList(phrase).length + MORE_WORDS;
    let first = lines.length;
    while (first > 0 && wanted > 0) {
      first -= 1;
      wanted -= spokenWordList(lastSpokenBody(lines[first] ?? '')).length;
    }
    return lines.slice(first);
  }

  const textNear = (phrase: string) => linesNear(phrase).map(lastSpokenBody).join(' ');

  /** Replaces the last line, or adds the first one. */
  function setLastLine(line: string) {
    lines = [...lines.slice(0, -1), line];
  }

  function addLine(line: string) {
    const last = lines.at(-1);
    if (last !== undefined) earlierProse += `${last}\n`;
    lines = [...lines, line];
  }

  /** Adds words that may repeat the last lines. Returns whether any of them are new. */
  function addHeardWords(text: string, startMs: number): boolean {
    const near = linesNear(text);
    const prose = near.join('\n');
    if (proseAlreadyContains(prose, text)) return false;
    const grown = appendStreamVerbatimLine(prose, text, Math.round(startMs / 1000));
    if (grown === prose) return false;
    // The words were added to the last line, or to a new one after it.
    const [last = '', added] = grown.split('\n').slice(Math.max(0, near.length - 1));
    setLastLine(last);
    if (added !== undefined) addLine(added);
    return true;
  }

  /** Adds words that are known to repeat nothing. */
  function addNewWords(text: string, startMs: number) {
    const longer = withNewWords(lines, text, startMs);
    const last = longer.at(-1) ?? '';
    if (longer.length > lines.length) addLine(last);
    else setLastLine(last);
  }

  function noteSettled(text: string, startMs: number, endMs = guessedEndMs(startMs, text)) {
    segments = [...segments, { startMs, endMs, text }];
    onEvent({ type: 'final', text, offsetMs: startMs });
  }

  // --- The open phrase ----------------------------------------------------------------------------------------------------

  /** Settles the open phrase if it is long enough for a line, or if the engine won't hear its words again. */
  function commitOpenPhrase({ isLastHearing = false } = {}) {
    if (!open.text || !(isLastHearing || shouldCommitLiveText(open.text))) return;
    const { text, startMs, endMs } = open;
    open = NOTHING;
    const hasOnlyNewWords = endMs !== undefined;
    if (hasOnlyNewWords) {
      addNewWords(text, startMs);
      return noteSettled(text, startMs, endMs);
    }
    const near = textNear(text);
    const words = dropRedundantRunOnTail(newWordsAfter(near, text));
    if (!words || phraseContainedIn(words, near)) return;
    for (const [i, piece] of splitLongLiveCommit(words).entries()) {
      const pieceMs = startMs + i * PIECE_GAP_MS;
      if (addHeardWords(piece, pieceMs)) noteSettled(piece, pieceMs);
    }
  }

  /** Settles the finished sentences of an open phrase that is too long for a line. */
  function peel() {
    for (let count = 0; count < MOST_PEELED; count += 1) {
      const peeled = open.text.length > LIVE_LINE_MAX_CHARS && peelLeadingLiveSentence(open.text);
      if (!peeled || !addHeardWords(peeled.head, open.startMs)) return;
      open = { ...open, text: peeled.tail };
      noteSettled(peeled.head, open.startMs);
    }
  }

  /** Takes the engine's next result: a new version of the open phrase, or the beginning of the next one. */
  function applyPartial(text: string, hearingMs: number) {
    const isOther = open.text !== '' && !spokenOverlap(open.text, text);
    if (isOther && open.text.length > LONG_PHRASE_CHARS) commitOpenPhrase();
    open = { text: extendLivePhrase(open.text, text), startMs: open.text ? open.startMs : hearingMs };
    offsetMs = hearingMs;
    changedAt = Date.now();
    peel();
    tellSoon();
  }

  /**
   * Delays updates of the open phrase, because text that changes with every result is hard to read. It is shown when it
   * stops changing, and from time to time while it keeps changing.
   */
  function tellSoon() {
    const waitMs = Math.max(200, timing.commitMs);
    const now = Date.now();
    burstBeganAt ||= now;
    const whenUnchanged = now + waitMs;
    const atTheLatest = burstBeganAt + waitMs + 200;
    clearTimeout(telling);
    telling = setTimeout(tell, Math.max(0, Math.min(whenUnchanged, atTheLatest) - now));
  }

  function tell() {
    burstBeganAt = 0;
    if (!isClosed && open.text) onEvent({ type: 'partial', text: open.text, offsetMs });
  }

  function setOpen(phrase: SpokenText) {
    open = phrase.text ? phrase : NOTHING;
    offsetMs = phrase.startMs;
    changedAt = Date.now();
  }

  /** Whether the phrase has stopped changing and the speaker is silent. */
  function isReadyToCommit(lastSpeechAt: number, now = Date.now()): boolean {
    return open.text !== '' && now - lastSpeechAt > timing.speechTailMs && now - changedAt >= timing.commitMs;
  }

  return {
    applyPartial,
    commitOpenPhrase,

    /** Replaces the open phrase with words that repeat nothing settled, and shows them at once. */
    setOpenPhrase(phrase: SpokenText) {
      if (phrase.text === open.text) return;
      setOpen(phrase);
      onEvent({ type: 'partial', text: phrase.text, offsetMs });
    },

    /** Settles new words and opens the phrase after them in one step, so that no word leaves the screen in between. */
    settle(words: SpokenText, phrase: SpokenText) {
      setOpen(phrase);
      addNewWords(words.text, words.startMs);
      noteSettled(words.text, words.startMs, words.endMs);
    },

    commitWhenReady(lastSpeechAt: number) {
      if (isReadyToCommit(lastSpeechAt)) commitOpenPhrase();
    },

    /** Settles the phrase after a delay, in case no more audio or text arrives that would trigger it. */
    scheduleStabilityCommit(lastSpeechAt: number) {
      clearTimeout(settling);
      settling = setTimeout(
        () => {
          if (!isClosed && isReadyToCommit(lastSpeechAt, Date.now() + EARLY_TIMER_MS)) commitOpenPhrase();
        },
        Math.max(100, timing.commitMs),
      );
    },

    openPhrase: () => open.text,
    textNear,

    /** Settles the open phrase and stops all timers. */
    close() {
      isClosed = true;
      clearTimeout(telling);
      clearTimeout(settling);
      commitOpenPhrase();
    },
    isClosed: () => isClosed,

    getState(): Omit<EngineState, 'pendingMs' | 'skipAheadCount'> {
      const last = lines.at(-1) ?? '';
      return {
        segments,
        committedLines: lines,
        committedProse: earlierProse + last,
        partial: open.text ? [{ startMs: offsetMs, endMs: offsetMs + 400, text: open.text }] : [],
        phraseBest: open.text,
        caption: open.text || last,
      };
    },
  };
}
