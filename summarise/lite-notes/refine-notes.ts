/** Moves notes to the list where they belong and folds what is said twice. */

import type { SummaryMeta } from '../summary-meta';
import { dedupeStrings, normKey, setSimilarity, sharedWords, wordSet } from '../text-similarity';
import { normalizeAction, parseWillAction } from './action-lines';
import { tidyNote } from './inline-markdown';
import { type ActionItem, type ChunkPartial, emptyLists, isUnassigned } from './light-notes';
import { isNoDate, settleActionDue } from './resolve-relative-due';
import {
  filterExtractJunk,
  isHeadingOnlyRow,
  isImperativeTask,
  isNarrativeDescription,
  isPlaceholderRow,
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
    const settled = isImperativeTask(what) && normalizeAction({ ...action, what }, meta, settleActionDue);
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

function actionsNearDuplicate(a: string, b: string): boolean {
  const [keyA, keyB] = [normKey(a), normKey(b)];
  if (!keyA || !keyB) return false;
  if (keyA.includes(keyB) || keyB.includes(keyA)) return true;
  const [wordsA, wordsB] = [wordSet(a), wordSet(b)];
  const fewer = Math.min(wordsA.size, wordsB.size);
  return setSimilarity(wordsA, wordsB) >= LEAST_SAME_TASK || (fewer >= 3 && sharedWords(wordsA, wordsB) === fewer);
}

/** Of similar tasks one stays, with the fuller words and whatever owner and date any of them has. */
function dedupeActions(actions: readonly ActionItem[]): ActionItem[] {
  const kept: ActionItem[] = [];
  for (const action of actions) {
    const twin = kept.find(({ what }) => actionsNearDuplicate(what, action.what));
    if (!twin) {
      kept.push({ ...action });
      continue;
    }
    if (action.what.length > twin.what.length) twin.what = action.what;
    if (isUnassigned(twin.owner)) twin.owner = action.owner;
    if (isNoDate(twin.due)) twin.due = action.due;
  }
  return kept;
}
