/** Reads what the speech server heard in a window of audio, and decides how much of it is final. */

import { collapseConsecutiveNgramRepeats } from '../speech/looped-speech';
import { filterLiveTranscriptText } from '../speech/speech-filter';
import { normalizeSpoken, spokenWordList } from '../speech/spoken-text';
import type { TranscriptSegment } from '../speech/transcript-segment';
import type { SpokenText } from './caption-core';
import { shouldCommitLiveText } from './caption-phrases';

/** The end of a sentence, but not an ellipsis. */
const SENTENCE_END = /(?<!\.)[.!?]["'”]?(?=\s)/g;
/** How many words after a sentence show that it has really ended there. */
const WORDS_AFTER = 3;

export type WindowText = ReturnType<typeof createWindowText>;

/** Joins the words of a window into one text, and can tell when each part of it was said. */
export function createWindowText(segments: readonly TranscriptSegment[], windowMs: number) {
  const parts = segments.flatMap(({ text, startMs, endMs = startMs }): SpokenText[] => {
    const words = collapseConsecutiveNgramRepeats(filterLiveTranscriptText(text));
    return words ? [{ text: words, startMs: windowMs + startMs, endMs: windowMs + endMs }] : [];
  });
  const text = parts.map((part) => part.text).join(' ');

  /** Estimates when a character was said, as if the words of a segment were spread evenly over its time. */
  function timeAt(index: number, isEnd: boolean): number {
    let from = 0;
    for (const part of parts) {
      const { length } = part.text;
      const within = Math.max(0, index - from);
      if (within < length || (isEnd && within === length)) {
        return part.startMs + (within / length) * (part.endMs - part.startMs);
      }
      from += length + 1;
    }
    return parts.at(-1)?.endMs ?? windowMs;
  }

  return {
    text,
    part(from: number, to = text.length): SpokenText {
      const words = text.slice(from, to);
      const begin = from + words.length - words.trimStart().length;
      return { text: words.trim(), startMs: timeAt(begin, false), endMs: timeAt(from + words.trimEnd().length, true) };
    },
  };
}

/**
 * Returns how much of an open phrase can be settled. That is whole sentences that more words follow, if the previous
 * result had the same sentences or if enough words follow. If a phrase is getting too long, all but its last words are
 * settled.
 */
export function settledLength(phrase: string, heardBefore: string, isTooLong: boolean): number {
  const before = normalizeSpoken(heardBefore);
  const isSettled = (end: number) => {
    const sentences = phrase.slice(0, end);
    const wordsAfter = spokenWordList(phrase.slice(end)).length;
    const wasHeard = before.startsWith(normalizeSpoken(sentences));
    return shouldCommitLiveText(sentences) && (wordsAfter >= WORDS_AFTER || (wordsAfter > 0 && wasHeard));
  };
  const ends = [...phrase.matchAll(SENTENCE_END)].map(({ index, 0: mark }) => index + mark.length);
  const end = ends.reverse().find(isSettled);
  if (end !== undefined) return end;
  if (!isTooLong) return 0;
  const allButLast = phrase.replace(/(?:\s+\S+){1,3}$/, '');
  return shouldCommitLiveText(allButLast) ? allButLast.length : 0;
}

/**
 * Removes the last word, because the window may have ended in the middle of it. If the previous result had the same
 * word, only removes the full stop that the recogniser puts at the end of a window.
 */
export function withoutCutWord(words: string, heardBefore: string): string {
  if (heardBefore.startsWith(words)) return words;
  const isKnown = normalizeSpoken(heardBefore).startsWith(normalizeSpoken(words));
  return isKnown ? words.replace(/[.!?,]+["'”]?$/, '') : words.slice(0, Math.max(0, words.lastIndexOf(' ')));
}
