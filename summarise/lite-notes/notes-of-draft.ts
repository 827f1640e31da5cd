import type { SummaryMeta } from '../summary-meta';
import { settledAction } from './action-lines';
import { type ChunkPartial, emptyLists, type NotesDraft } from './light-notes';
import { ownNotes } from './own-notes';

/** The lists that a model has written as a record, read like those that it writes as lines. */
export function notesOfDraft({ actions = [], ...lists }: NotesDraft, meta: SummaryMeta): ChunkPartial {
  const settled = actions.flatMap((action) => settledAction(action, meta) ?? []);
  return ownNotes({ ...emptyLists(), ...lists, actions: settled }, meta);
}
