/** Puts the notes of a transcript's pieces together without asking the model. */

import { distinctNames, type SummaryMeta } from '../summary-meta';
import { dedupeStrings, jaccard, normKey } from '../text-similarity';
import { type SpokenAction, settleActionDue } from './action-due';
import { type ActionItem, belongsToNobody, type ChunkPartial, type NotesDraft, UNASSIGNED } from './light-notes';
import type { RuleHints } from './rules-transcript';

const CAPS = { decisions: 12, actions: 16, highlights: 10, openQuestions: 10, tags: 5 };

const LEAST_SAME_TASK = 0.78;

type MergedNotes = ChunkPartial & { tags: string[] };

/** The owner as the list of people has the name; null for somebody who was not there. */
function ownerAllowed(owner: string, participants: readonly string[]): string | null {
  const name = owner.trim();
  if (belongsToNobody(name)) return UNASSIGNED;
  return participants.find((person) => person.toLowerCase() === name.toLowerCase()) ?? null;
}

const taskOf = ({ what, task }: SpokenAction) => (what || task || '').trim();

function mergeActions(actions: readonly SpokenAction[], participants: string[], meta: SummaryMeta): ActionItem[] {
  const merged: ActionItem[] = [];
  for (const action of actions) {
    const what = taskOf(action);
    const owner = ownerAllowed(action.owner ?? '', participants);
    if (!what || !owner) continue;
    const isKnown = merged.some(
      (other) =>
        normKey(other.what) === normKey(what) ||
        (other.owner === owner && jaccard(other.what, what) >= LEAST_SAME_TASK),
    );
    if (isKnown) continue;
    merged.push({ what, owner, due: settleActionDue({ ...action, what, owner }, meta) });
    if (merged.length === CAPS.actions) break;
  }
  return merged;
}

/** Each piece has its say before any has a second one: a long meeting tells more than notes have room for. */
const inTurns = <Item>(lists: readonly (readonly Item[])[]): Item[] =>
  Array.from({ length: Math.max(0, ...lists.map(({ length }) => length)) }, (_, i) =>
    lists.flatMap((list) => list.slice(i, i + 1)),
  ).flat();

/** In the order of the meeting. What only sounded like such a note fills the rest of the list. */
function chosenFrom(
  lists: readonly (readonly string[])[],
  { most, threshold, sounds = [] }: { most: number; threshold?: number; sounds?: readonly string[] },
): string[] {
  const order = [...lists.flat(), ...sounds].map((text) => text.trim());
  return dedupeStrings([...inTurns(lists), ...sounds], { threshold })
    .slice(0, most)
    .sort((a, b) => order.indexOf(a) - order.indexOf(b));
}

/** Hints, when given, join the lists with what sounded like a decision or a question. */
export function mergeChunkPartials(
  partials: readonly NotesDraft[],
  meta: SummaryMeta,
  hints: RuleHints | null = null,
): MergedNotes {
  const participants = distinctNames([...(meta.attendees ?? []), ...(hints?.participants ?? [])]);
  const decided = (hints?.decisionCues ?? []).map(({ text }) => text.replace(/^decision:\s*/i, ''));
  const asked = (hints?.questions ?? []).map(({ text }) => text);
  const listsOf = (kind: 'decisions' | 'highlights' | 'openQuestions') => partials.map((notes) => notes[kind] ?? []);
  const actions = partials.map((notes) => notes.actions ?? []);
  const order = actions.flat().map(taskOf);
  return {
    decisions: chosenFrom(listsOf('decisions'), { most: CAPS.decisions, sounds: decided }),
    actions: mergeActions(inTurns(actions), participants, meta).sort(
      (a, b) => order.indexOf(a.what) - order.indexOf(b.what),
    ),
    highlights: chosenFrom(listsOf('highlights'), { most: CAPS.highlights, threshold: 0.7 }),
    openQuestions: chosenFrom(listsOf('openQuestions'), { most: CAPS.openQuestions, threshold: 0.68, sounds: asked }),
    tags: distinctNames(partials.flatMap(({ tags = [] }) => tags)).slice(0, CAPS.tags),
  };
}
