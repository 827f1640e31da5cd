/** Brings notes into their final form and takes out what the model says around them. */

import type { SummaryMeta } from '../summary-meta';
import { withoutSpeaker } from './clean-transcript';
import {
  type ActionItem,
  belongsToNobody,
  type ChunkPartial,
  extractIsEmpty,
  type LightNotes,
  type NotesDraft,
  UNASSIGNED,
} from './light-notes';
import { stripChatter } from './model-chatter';
import { resolveActionDue, type SpokenAction } from './resolve-relative-due';

type DueOf = typeof resolveActionDue;

const cleaned = (text = '') => stripChatter(withoutSpeaker(text.trim()));
const allCleaned = (texts: readonly string[] = []) => texts.map(cleaned).filter(Boolean);

function normaliseAction(action: SpokenAction, meta: SummaryMeta, dueOf: DueOf): ActionItem {
  const what = withoutSpeaker((action.what || action.task || '').trim());
  const owner = belongsToNobody(action.owner ?? '') ? UNASSIGNED : (action.owner ?? '').trim();
  return { what, owner, due: dueOf({ ...action, what, owner }, meta) };
}

/** `dueOf` keeps the dates of notes that have been read before: `settleActionDue`. */
export function normalizeChunkPartial(
  notes: NotesDraft,
  meta: SummaryMeta,
  dueOf: DueOf = resolveActionDue,
): ChunkPartial {
  return {
    decisions: allCleaned(notes.decisions),
    actions: (notes.actions ?? []).map((action) => normaliseAction(action, meta, dueOf)).filter(({ what }) => what),
    highlights: allCleaned(notes.highlights),
    openQuestions: allCleaned(notes.openQuestions),
  };
}

export const normalizeLightData = (
  notes: NotesDraft,
  meta: SummaryMeta,
  dueOf: DueOf = resolveActionDue,
): LightNotes => ({
  ...normalizeChunkPartial(notes, meta, dueOf),
  tldr: cleaned(notes.tldr),
  title: cleaned(notes.title),
  tags: (notes.tags ?? []).filter(Boolean),
});

export const stripChattyNotes = (notes: LightNotes): LightNotes => ({
  ...notes,
  tldr: stripChatter(notes.tldr),
  title: stripChatter(notes.title),
  decisions: notes.decisions.map(stripChatter).filter(Boolean),
  actions: notes.actions.map((action) => ({ ...action, what: stripChatter(action.what) })).filter(({ what }) => what),
  highlights: notes.highlights.map(stripChatter).filter(Boolean),
  openQuestions: notes.openQuestions.map(stripChatter).filter(Boolean),
});

export const notesHaveSubstance = (notes: LightNotes) => notes.tldr.trim() !== '' || !extractIsEmpty(notes);
