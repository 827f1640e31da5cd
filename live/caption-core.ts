/**
 * Turns what an engine hears, again and again and each time a little different, into lines that stay as they are. One
 * phrase is open at a time. What is done for a hearing depends on the last lines only, never on the length of the meeting.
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

/** A timer can fire a little early by the clock that tells how long a phrase has rested, and nobody asks again. */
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
  /** Known of a phrase that surely says nothing that is settled already. */
  endMs?: number;
};

const NOTHING: OpenPhrase = { text: '', startMs: 0 };

/** Lines beside the phrase in which its words are looked for. */
const MORE_WORDS = 10;
/** A hypothesis that shares nothing with so long a phrase begins the next one. */
const LONG_PHRASE_CHARS = 80;
const MOST_PEELED = 8;
const PIECE_GAP_MS = 500;

const guessedEndMs = (startMs: number, text: string) => startMs + Math.max(500, 120 * text.split(/\s+/).length);

export function createCaptionCore({ timing, onEvent }: Outside) {
  /** Whoever was given these keeps them as they are. */
  let segments: readonly TranscriptSegment[] = [];
  let lines: readonly string[] = [];
  /** All lines but the last one, which may still grow. */
  let earlierProse = '';

  let open = NOTHING;
  /** Where the newest hearing of the phrase began. */
  let offsetMs = 0;
  let changedAt = 0;

  let isClosed = false;
  let burstBeganAt = 0;
  let telling: NodeJS.Timeout | undefined;
  let settling: NodeJS.Timeout | undefined;

  // --- Settled lines ------------------------------------------------------------------------------------------------------

  /** The last lines that hold some more words than the phrase. */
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

  function setLastLine(line: string) {
    lines = [...lines.slice(0, -1), line];
  }

  function addLine(line: string) {
    const last = lines.at(-1);
    if (last !== undefined) earlierProse += `${last}\n`;
    lines = [...lines, line];
  }

  /** Words that may repeat what the last lines say. Answers whether they say more. */
  function addHeardWords(text: string, startMs: number): boolean {
    const near = linesNear(text);
    const prose = near.join('\n');
    if (proseAlreadyContains(prose, text)) return false;
    const grown = appendStreamVerbatimLine(prose, text, Math.round(startMs / 1000));
    if (grown === prose) return false;
    const [last = '', added] = grown.split('\n').slice(Math.max(0, near.length - 1));
    setLastLine(last);
    if (added !== undefined) addLine(added);
    return true;
  }

  /** Words that nobody has heard before. */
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

  /** Settles what the open phrase says, if that is worth a line, or if its words are not heard again. */
  function commitOpenPhrase({ isLastHearing = false } = {}) {
    if (!open.text || !(isLastHearing || shouldCommitLiveText(open.text))) return;
    const { text, startMs, endMs } = open;
    open = NOTHING;
    if (endMs !== undefined) {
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

  /** A long phrase gives its finished sentences away. */
  function peel() {
    for (let count = 0; count < MOST_PEELED; count += 1) {
      const peeled = open.text.length > LIVE_LINE_MAX_CHARS && peelLeadingLiveSentence(open.text);
      if (!peeled || !addHeardWords(peeled.head, open.startMs)) return;
      open = { ...open, text: peeled.tail };
      noteSettled(peeled.head, open.startMs);
    }
  }

  /** The engine has heard the open phrase anew, or the next one. */
  function applyPartial(text: string, hearingMs: number) {
    const isOther = open.text !== '' && !spokenOverlap(open.text, text);
    if (isOther && open.text.length > LONG_PHRASE_CHARS) commitOpenPhrase();
    open = { text: extendLivePhrase(open.text, text), startMs: open.text ? open.startMs : hearingMs };
    offsetMs = hearingMs;
    changedAt = Date.now();
    peel();
    tellSoon();
  }

  /** Text that changes with every hearing is hard to read: it is shown when it rests, and now and then. */
  function tellSoon() {
    const waitMs = Math.max(200, timing.commitMs);
    const now = Date.now();
    burstBeganAt ||= now;
    clearTimeout(telling);
    telling = setTimeout(tell, Math.max(0, Math.min(waitMs, burstBeganAt + waitMs + 200 - now)));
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

  /** Whether the phrase has rested, and the speaker too. */
  function isReadyToCommit(lastSpeechAt: number, now = Date.now()): boolean {
    return open.text !== '' && now - lastSpeechAt > timing.speechTailMs && now - changedAt >= timing.commitMs;
  }

  return {
    applyPartial,
    commitOpenPhrase,

    /** What is being heard, all of it new, takes the place of what was open. Shown at once. */
    setOpenPhrase(phrase: SpokenText) {
      if (phrase.text === open.text) return;
      setOpen(phrase);
      onEvent({ type: 'partial', text: phrase.text, offsetMs });
    },

    /** New words that are settled, and the phrase after them. Told in one, so that no word leaves the screen between. */
    settle(words: SpokenText, phrase: SpokenText) {
      setOpen(phrase);
      addNewWords(words.text, words.startMs);
      noteSettled(words.text, words.startMs, words.endMs);
    },

    commitWhenReady(lastSpeechAt: number) {
      if (isReadyToCommit(lastSpeechAt)) commitOpenPhrase();
    },

    /** Nobody else may come to settle the phrase when neither audio nor text arrives any more. */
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

    /** Settles the open phrase, and does nothing by itself any more. */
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
