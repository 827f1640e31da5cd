/** Moves notes to the list where they belong and folds what is said twice. */

import type { SummaryMeta } from '../summary-meta';
import { dedupeStrings, normKey, setSimilarity, sharedWords, wordSet } from '../text-similarity';
import { settleActionDue } from './action-due';
import { normalizeAction, parseWillAction } from './action-lines';
import { tidyNote } from './inline-markdown';
import { type ActionItem, belongsToNobody, type ChunkPartial, emptyLists, isUnassigned } from './light-notes';
import { isNoDate } from './resolve-relative-due';
import {
  filterExtractJunk,
  isHeadingOnlyRow,
  isImperativeTask,
  isNarrativeDescription,
  isPlaceholderRow,
  isTaskOfSomebody,
} from './row-substance';

const tidied = (texts: readonly string[]) =>
  texts.map(tidyNote).filter((text) => !isPlaceholderRow(text) && !isHeadingOnlyRow(text));

/**
 * A decision that is a promise becomes an action, an action without anything to do a highlight, and so does what only
 * describes the talk.
 */
export function refineExtractNotes(notes: ChunkPartial, meta: SummaryMeta): ChunkPartial {
  const given = filterExtractJunk(notes);
  const refined = emptyLists();
  for (const text of tidied(given.decisions)) {
    if (isNarrativeDescription(text)) {
      refined.highlights.push(text);
      continue;
    }
    const promise = parseWillAction(text, meta) ?? (isImperativeTask(text) ? { what: text } : null);
    const action = promise && normalizeAction({ ...promise, raw: text }, meta);
    if (action) refined.actions.push(action);
    else refined.decisions.push(text);
  }
  for (const action of given.actions) {
    const [what] = tidied([action.what]);
    if (!what) continue;
    const isTask = belongsToNobody(action.owner) ? isImperativeTask : isTaskOfSomebody;
    const settled = isTask(what) && normalizeAction({ ...action, what }, meta, settleActionDue);
    if (settled) refined.actions.push(settled);
    else refined.highlights.push(what);
  }
  return {
    decisions: dedupeStrings(refined.decisions),
    actions: dedupeActions(refined.actions),
    highlights: dedupeStrings([...refined.highlights, ...tidied(given.highlights)], { threshold: 0.7 }),
    openQuestions: dedupeStrings(tidied(given.openQuestions), { threshold: 0.68 }),
  };
}

const LEAST_SAME_TASK = 0.72;

type Task = { key: string; words: ReadonlySet<string> };

const taskOf = (what: string): Task => ({ key: normKey(what), words: wordSet(what) });

function actionsNearDuplicate(a: Task, b: Task): boolean {
  if (!a.key || !b.key) return false;
  if (a.key.includes(b.key) || b.key.includes(a.key)) return true;
  const fewer = Math.min(a.words.size, b.words.size);
  const shared = sharedWords(a.words, b.words);
  return (fewer >= 3 && shared === fewer) || setSimilarity(a.words, b.words) >= LEAST_SAME_TASK;
}

/** Two people can have the same task. */
const canBeOne = (a: ActionItem, b: ActionItem) =>
  a.owner === b.owner || isUnassigned(a.owner) || isUnassigned(b.owner);

/** Of similar tasks one stays, with the fuller words and whatever owner and date any of them has. */
function dedupeActions(actions: readonly ActionItem[]): ActionItem[] {
  const kept: { action: ActionItem; task: Task }[] = [];
  for (const action of actions) {
    const task = taskOf(action.what);
    const twin = kept.find((other) => canBeOne(other.action, action) && actionsNearDuplicate(other.task, task));
    if (!twin) {
      kept.push({ action: { ...action }, task });
      continue;
    }
    if (action.what.length > twin.action.what.length) {
      twin.action.what = action.what;
      twin.task = task;
    }
    if (isUnassigned(twin.action.owner)) twin.action.owner = action.owner;
    if (isNoDate(twin.action.due)) twin.action.due = action.due;
  }
  return kept.map(({ action }) => action);
}
