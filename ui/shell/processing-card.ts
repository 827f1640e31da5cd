import { isPlaceholderTitle } from '../../core/titles';
import type { ListedMeeting, MeetingRecovery } from '../../library/meeting-view';
import type { Translate } from '../locale';
import type { Waiting } from '../waiting';

/** A meeting that is being processed in the background, or what went wrong with it. */
export type ProcessingCardState = {
  status: 'processing' | 'error';
  /** In ISO 8601 format. */
  startedAt: string;
  /** Missing until the main process has reported the meeting's id. */
  meetingId?: string;
  phase: string;
  title?: string;
  error?: string;
  recovery?: MeetingRecovery[];
};

export type CardAction =
  | {
      type: 'phase';
      phase: string;
      /** Whether the work is for a meeting. */
      meeting?: boolean;
      meetingId?: string;
      at?: string;
      title?: string;
      error?: string;
      recovery?: MeetingRecovery[];
    }
  | { type: 'failed'; error: string; recovery?: MeetingRecovery[]; meetingId?: string }
  | { type: 'finished'; meetingId?: string }
  /** A capture has started or ended. */
  | { type: 'live'; on: boolean }
  | { type: 'dismiss' };

type Card = ProcessingCardState | null;

export const PROCESSING_PHASES: readonly string[] = [
  'saving',
  'transcribe',
  'transcribing',
  'diarizing',
  'notes',
  'summary',
];

export const isProcessingCard = (card: Card): card is ProcessingCardState => card?.status === 'processing';

/** Whether news of this meeting belong to the card. While either has no id, they are assumed to belong together. */
export const concernsCard = (card: Card, meetingId?: string) =>
  Boolean(card) && (!meetingId || !card?.meetingId || card.meetingId === meetingId);

/** Returns the next card, or the same object if nothing changes. */
export function meetingProcessingReducer(card: Card, action: CardAction): Card {
  switch (action.type) {
    case 'phase':
      if (action.phase === 'meeting-failed') {
        return failedCard(card, { ...action, error: action.error ?? '' });
      }
      if (!action.meeting || !PROCESSING_PHASES.includes(action.phase)) return card;
      return isProcessingCard(card) && concernsCard(card, action.meetingId)
        ? advancedCard(card, action)
        : newCard(action);
    case 'failed':
      return failedCard(card, action);
    case 'finished':
      return card && concernsCard(card, action.meetingId) ? null : card;
    case 'live':
      if (action.on) return card?.status === 'error' ? null : card;
      // The meeting could not be saved, or it would have an id by now. Nothing else reports its end.
      return isProcessingCard(card) && !card.meetingId ? null : card;
    case 'dismiss':
      return null;
    default:
      return card;
  }
}

type PhaseAction = Extract<CardAction, { type: 'phase' }>;

const newCard = ({ at, meetingId, phase, title }: PhaseAction): Card => ({
  status: 'processing',
  startedAt: at ?? new Date().toISOString(),
  meetingId: meetingId || undefined,
  phase,
  title,
});

function advancedCard(card: ProcessingCardState, { phase, meetingId, title }: PhaseAction): Card {
  const next = { ...card, phase, meetingId: meetingId || card.meetingId, title: title || card.title };
  const same = next.phase === card.phase && next.meetingId === card.meetingId && next.title === card.title;
  return same ? card : next;
}

function failedCard(card: Card, failure: { error: string; recovery?: MeetingRecovery[]; meetingId?: string }): Card {
  if (!card || !concernsCard(card, failure.meetingId)) return card;
  // The main process reports the error and what helps. The failed request then only returns the error.
  const { error, recovery = card.recovery, meetingId } = failure;
  return { ...card, status: 'error', error, recovery, meetingId: meetingId || card.meetingId };
}

/**
 * Returns the phase of a meeting. Without a card, it follows from the transcript, after which comes the summary. There
 * is only one card, but several meetings may be in progress.
 */
export const phaseOf = (meeting: Pick<ListedMeeting, 'has_transcript' | 'transcript_draft'>, card: Card) =>
  card?.phase ?? (meeting.has_transcript && !meeting.transcript_draft ? 'summary' : '');

const NOTHING: Waiting = { summary: false, transcript: false };

/** Describes for the user what is being done, or that it waits while something else is being recorded. */
export function processingPhaseLabel(phase: string, t: Translate, percent?: number | null, waiting = NOTHING) {
  // If there is progress, other programs have made room since the recording began.
  const waits = waiting.transcript && typeof percent !== 'number';
  switch (phase) {
    case 'saving':
      return t('saving');
    case 'diarizing':
      return t(waits ? 'transcriptionWaits' : 'meetingIdentifyingSpeakers');
    case 'summary':
      if (waiting.summary) return t('summaryWaits');
      return typeof percent === 'number' ? t('summaryPercent', { percent }) : t('meetingGeneratingSummary');
    case 'notes':
      return t('writingNotes');
    case '':
    case 'transcribe':
    case 'transcribing':
      if (waits) return t('transcriptionWaits');
      return typeof percent === 'number' ? t('transcribingPercent', { percent }) : t('meetingEnhancingTranscript');
    default:
      return t('meetingProcessingRow');
  }
}

/**
 * Returns a value for `aria-live`. Orca reads a status each time it changes, even if it is marked as busy. So it would
 * never stop talking while a percentage changes. Use the value as the `key` as well: Orca only reads the next step if
 * its element is new.
 */
export const unlessCounting = (percent: number | null | undefined) => (typeof percent === 'number' ? 'off' : undefined);

/** Returns the heading for a meeting that is being processed. */
export function processingTitle(meetingTitle: string | null | undefined, card: Card, t: Translate) {
  const title = [card?.title, meetingTitle].find((candidate) => !isPlaceholderTitle(candidate));
  return title?.trim() ?? t('meetingProcessingTitlePending');
}
