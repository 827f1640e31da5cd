/** Decides when a task is due: when the model says so, if somebody has named that day in the meeting. */

import { isGenericLabel } from '../../core/person-names';
import { isUnassigned } from '../action-items';
import { oncePerMeta, type StartTime, type SummaryMeta, startTimeOf } from '../summary-meta';
import { spokenLines } from './clean-transcript';
import {
  daysNamedIn,
  existingDate,
  isDueDate,
  isNoDate,
  meetingIso,
  NO_DATE,
  namesPassingTime,
  resolveRelativeDue,
} from './resolve-relative-due';
import { tellingWords } from './telling-words';

/** An action as a model or a person has worded it. */
export type SpokenAction = {
  what?: string;
  task?: string;
  owner?: string;
  due?: string;
};

type Sentence = { text: string; speaker: string; turn: number; words: ReadonlySet<string> };

/** "It is due Friday", "Yes, by Friday": goes on about what was said before. Any other sentence has a task of its own. */
const GOES_ON =
  /^(?:(?:and|but|so|yes|yeah|ok|okay|sure|good|then)\b[, ]*)*(?:it|that|this|they|by|until|till|before|on|due|next|tomorrow|today|(?:mon|tues|wednes|thurs|fri|satur|sun)day)\b/i;

/** Reads the transcript once, to be asked about many tasks. */
function createDueFinder(transcript: string, start: StartTime) {
  const sentences: Sentence[] = spokenLines(transcript).flatMap(({ speaker, text }, turn) =>
    text
      .split(/(?<=[.!?])\s+/)
      .filter(Boolean)
      .map((text) => ({ text, speaker: speaker.toLowerCase(), turn, words: tellingWords(text) })),
  );
  let named: { days: Set<string>; datesOfMonth: Set<number> } | undefined;
  const namedInAll = () => {
    named ??= {
      days: new Set(sentences.flatMap(({ text }) => daysNamedIn(text, start))),
      datesOfMonth: new Set([...transcript.matchAll(/\b(\d{1,2})(?:st|nd|rd|th)\b/g)].map(([, date]) => Number(date))),
    };
    return named;
  };

  /** "The 11th" may be one of any month: in which they are is told by the talk. */
  function isNamed(due: string): boolean {
    const { days, datesOfMonth } = namedInAll();
    return days.has(due) || datesOfMonth.has(Number(due.slice(-2)));
  }

  const today = meetingIso(start);
  const firstNameOf = ({ owner = '' }: SpokenAction) =>
    isUnassigned(owner) ? '' : (owner.split(' ')[0]?.toLowerCase() ?? '');

  /** The day of the meeting is meant when the owner speaks of it, or somebody whom nobody could name. */
  function isOfToday(action: SpokenAction): boolean {
    const firstName = firstNameOf(action);
    const isSpeaker = sentences.some(({ speaker }) => speaker.startsWith(firstName));
    const isOwners = (speaker: string) =>
      isSpeaker ? speaker.startsWith(firstName) : !speaker || isGenericLabel(speaker);
    return (
      firstName !== '' &&
      sentences.some(({ speaker, text }) => isOwners(speaker) && daysNamedIn(text, start).includes(today ?? ''))
    );
  }

  /** Where the task was spoken of: the sentences with most of its words, by its owner or with their name. */
  function placesOf(action: SpokenAction, leastShare = 0.5): number[] {
    const words = [...tellingWords(action.what ?? '')];
    const firstName = firstNameOf(action);
    const scores = sentences.map((sentence) => {
      const shared = words.filter((word) => sentence.words.has(word)).length;
      const isOwners =
        !firstName || sentence.speaker.startsWith(firstName) || sentence.text.toLowerCase().includes(firstName);
      return isOwners && shared >= leastShare * words.length ? shared : 0;
    });
    const best = Math.max(1, ...scores);
    return scores.flatMap((score, i) => (score === best ? i : []));
  }

  /** What is said in one breath with the task. */
  const around = (i: number) => {
    const next = sentences[i + 1];
    return [sentences[i]?.text ?? '', next && GOES_ON.test(next.text) ? next.text : ''];
  };

  return {
    isNamed,
    isOfToday,
    /** The one day that was named together with the task. */
    dayNamedWith(action: SpokenAction): string | null {
      const days = new Set(placesOf(action).flatMap((i) => around(i).flatMap((text) => daysNamedIn(text, start))));
      return days.size === 1 ? ([...days][0] ?? null) : null;
    },
    /** Whether it is to happen at a time that no rule can read: "after the new year". */
    isTimed: (action: SpokenAction) => placesOf(action, 0).some((i) => around(i).some(namesPassingTime)),
  };
}

const dueFinderOf = oncePerMeta((meta) => createDueFinder(meta.transcript ?? '', startTimeOf(meta)));

/**
 * Small models copy the day of the meeting, fall back to a year of their training or make a date up. Such a day hardly
 * ever is one that somebody has named.
 */
export function resolveActionDue(action: SpokenAction, meta: SummaryMeta): string {
  const due = action.due?.trim() ?? '';
  if (!due || isNoDate(due)) return NO_DATE;
  const start = startTimeOf(meta);
  const date = isDueDate(due) ? existingDate(due, start) : resolveRelativeDue(due, start);
  if (date && isDueDate(date) && !isDueDate(due)) return date;
  const { isNamed, isOfToday, dayNamedWith, isTimed } = dueFinderOf(meta);
  const isToday = date === meetingIso(start);
  if (date && (!meta.transcript || (isToday ? isOfToday(action) : isNamed(date)))) return date;
  return dayNamedWith(action) ?? (date && !isToday && isTimed(action) ? date : NO_DATE);
}
