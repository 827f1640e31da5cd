/** Brings notes into their final form and takes out what the model says around them. */

import { oncePerMeta, type SummaryMeta } from '../summary-meta';
import { resolveActionDue, type SpokenAction } from './action-due';
import { participantNames, withoutSpeaker } from './clean-transcript';
import {
  type ActionItem,
  belongsToNobody,
  type ChunkPartial,
  type LightNotes,
  type NotesDraft,
  UNASSIGNED,
} from './light-notes';
import { stripChatter } from './model-chatter';

type DueOf = typeof resolveActionDue;

/** Records are asked for the same people again and again. */
const peopleIn = oncePerMeta((meta) => participantNames(meta));

const cleaned = (text: string, meta: SummaryMeta) => stripChatter(withoutSpeaker(text.trim(), peopleIn(meta)));

function normaliseAction(action: SpokenAction, meta: SummaryMeta, dueOf: DueOf): ActionItem {
  const what = withoutSpeaker((action.what || action.task || '').trim(), peopleIn(meta));
  const owner = belongsToNobody(action.owner ?? '') ? UNASSIGNED : (action.owner ?? '').trim();
  return { what, owner, due: dueOf({ ...action, what, owner }, meta) };
}

/** `dueOf` keeps the dates of notes that have been read before: `settleActionDue`. */
export function normalizeChunkPartial(
  { decisions = [], actions = [], highlights = [], openQuestions = [] }: NotesDraft,
  meta: SummaryMeta,
  dueOf: DueOf = resolveActionDue,
): ChunkPartial {
  const allCleaned = (texts: readonly string[]) => texts.map((text) => cleaned(text, meta)).filter(Boolean);
  return {
    decisions: allCleaned(decisions),
    actions: actions.map((action) => normaliseAction(action, meta, dueOf)).filter(({ what }) => what),
    highlights: allCleaned(highlights),
    openQuestions: allCleaned(openQuestions),
  };
}

export const normalizeLightData = (
  notes: NotesDraft,
  meta: SummaryMeta,
  dueOf: DueOf = resolveActionDue,
): LightNotes => ({
  ...normalizeChunkPartial(notes, meta, dueOf),
  tldr: cleaned(notes.tldr ?? '', meta),
  title: cleaned(notes.title ?? '', meta),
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
