import { codeOf } from '../core/user-error';
import { plainErrorMessage } from '../speech/transcribe-error';
import { OFFLINE_AI_NOT_READY, ON_DEVICE_AI_SETUP, publicMessage } from './user-facing-error';

/** What the user can do about it: try again, turn on the hosted AI, or check the on-device models. */
type RecoveryAction = 'retry' | 'try-tavlo-ai' | 'settings-models';

export type ProcessingFailure = {
  /** For the user. */
  message: string;
  recoverable: boolean;
  actions: RecoveryAction[];
  /** Whether to report it to Tavlo's developers. */
  reportToSentry: boolean;
  /** Where it happened. */
  stage: string;
};

type Kind = Pick<ProcessingFailure, 'recoverable' | 'actions' | 'reportToSentry'>;

const MODELS: Kind = {
  recoverable: true,
  actions: ['settings-models', 'try-tavlo-ai', 'retry'],
  reportToSentry: false,
};
const PASSING: Kind = { recoverable: true, actions: ['retry', 'try-tavlo-ai'], reportToSentry: false };
/** Another AI wouldn't help, because there is no disk space, no key, or no speech. */
const NOT_FOR_AI: Kind = { ...PASSING, actions: ['retry'] };
const DAMAGE: Kind = { recoverable: false, actions: [], reportToSentry: true };

const KINDS: Record<string, Kind | undefined> = {
  OFFLINE_AI_NOT_READY: MODELS,
  TOOL_MISSING: MODELS,
  // This can pass: the keyring may open, or the user may recover the key.
  RECORDING_LOCKED: NOT_FOR_AI,
  RECORDING_NOT_WRITTEN: NOT_FOR_AI,
  ENOSPC: NOT_FOR_AI,
  EDQUOT: NOT_FOR_AI,
  SQLITE_FULL: NOT_FOR_AI,
  NO_TRANSCRIPT: NOT_FOR_AI,
};

// Errors without a known code are recognised by their words.
const ABOUT_NOW =
  /network|timed out|try again|preparing transcription|cannot download|transcription failed|could not transcribe|no speech found/i;
const OUR_FAULT = /could not save the meeting|could not finish processing/i;
const ABOUT_FILES = /ENOENT|EACCES|EPERM|SQLITE|database|encrypt|corrupt|keyring/i;
/** Longer messages are technical. A shorter one is a sentence of ours, and isn't reported. */
const TECHNICAL_LENGTH = 80;

function kindOf(error: unknown, message: string): Kind {
  const known = KINDS[codeOf(error) ?? ''];
  if (known) return known;
  const raw = plainErrorMessage(error);
  const isHidden = raw !== '' && raw !== message;
  if ([OFFLINE_AI_NOT_READY, ON_DEVICE_AI_SETUP].includes(message)) return MODELS;
  if (ABOUT_NOW.test(message)) return PASSING;
  if (OUR_FAULT.test(message) && isHidden) return { ...PASSING, reportToSentry: true };
  if (ABOUT_FILES.test(raw)) return DAMAGE;
  return { ...PASSING, reportToSentry: isHidden && raw.length > TECHNICAL_LENGTH };
}

/** Describes a failure for the user: what has happened, and what they can do about it. */
export function classify(
  error: unknown,
  { stage = 'processing', fallback = 'Could not finish processing. Try again in a moment.' } = {},
): ProcessingFailure {
  const message = publicMessage(error, fallback);
  return { message, ...kindOf(error, message), stage };
}

type SendReport = (error: unknown, details: { tags: Record<string, string>; extra: Record<string, unknown> }) => void;

/**
 * Reports a failure to Tavlo's developers if it comes from a bug or a damaged computer. Does nothing if the user has
 * crash reports off.
 */
export function reportIfNeeded(error: unknown, failure: ProcessingFailure, sendReport: SendReport): void {
  const { message, recoverable, actions, reportToSentry, stage } = failure;
  if (!reportToSentry) return;
  sendReport(error instanceof Error ? error : new Error(plainErrorMessage(error) || message), {
    tags: { tavlo_area: stage },
    extra: { userMessage: message, recoverable, actions },
  });
}
