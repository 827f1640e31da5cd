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

function mergeActions(actions: readonly SpokenAction[], participants: string[], meta: SummaryMeta): ActionItem[] {
  const merged: ActionItem[] = [];
  for (const action of actions) {
    const what = (action.what || action.task || '').trim();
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

/** Hints, when given, join the lists with what sounded like a decision or a question. */
export function mergeChunkPartials(
  partials: readonly NotesDraft[],
  meta: SummaryMeta,
  hints: RuleHints | null = null,
): MergedNotes {
  const participants = distinctNames([...(meta.attendees ?? []), ...(hints?.participants ?? [])]);
  const decided = [
    ...partials.flatMap(({ decisions = [] }) => decisions),
    ...(hints?.decisionCues ?? []).map(({ text }) => text.replace(/^decision:\s*/i, '')),
  ];
  const highlights = partials.flatMap(({ highlights = [] }) => highlights);
  const asked = [
    ...partials.flatMap(({ openQuestions = [] }) => openQuestions),
    ...(hints?.questions ?? []).map(({ text }) => text),
  ];
  const actions = partials.flatMap(({ actions = [] }) => actions);
  return {
    decisions: dedupeStrings(decided).slice(0, CAPS.decisions),
    actions: mergeActions(actions, participants, meta),
    highlights: dedupeStrings(highlights, { threshold: 0.7 }).slice(0, CAPS.highlights),
    openQuestions: dedupeStrings(asked, { threshold: 0.68 }).slice(0, CAPS.openQuestions),
    tags: distinctNames(partials.flatMap(({ tags = [] }) => tags)).slice(0, CAPS.tags),
  };
}
