import type { Settings } from '../core/settings-values';
import { type UserError, userError } from '../core/user-error';
import type { RunHostedAiTask } from '../library/tags';
import type { TavloAiAccess } from './tavlo-ai-sync';

/** Why no online AI service may be asked now; empty when one may. */
export type BlockReason = '' | 'work-offline' | 'no-connection';

/** What a piece of work for the hosted AI is about: the recording or the meetings whose texts are sent. */
export type AiSubject = { recording: string } | { meetings: readonly string[] };

/** Access to the hosted AI for one piece of work. It must not be kept for another one. */
export type AiCallHandle = {
  /** Null when nothing may be sent, or nobody is signed in. */
  tavlo: RunHostedAiTask | null;
  /** Only set if the user is signed in. */
  tavloAccess?: TavloAiAccess;
  blocked?: BlockReason;
  /** The work is about something that was recorded in private, so only an on-device model may do it. */
  isPrivate?: true;
};

type ExternalAiBlockedError = UserError & { reason: BlockReason };

type Outside = { settings: () => Pick<Settings, 'workOffline'>; isOnline: () => boolean };

export type AiGate = ReturnType<typeof createAiGate>;

/** Whether AI services outside this computer may be asked now. */
export function createAiGate({ settings, isOnline }: Outside) {
  function blockedReason(): BlockReason {
    if (settings().workOffline === true) return 'work-offline';
    return isOnline() ? '' : 'no-connection';
  }

  function assertExternalAllowed(task: string) {
    const reason = blockedReason();
    if (!reason) return;
    const why = reason === 'work-offline' ? 'Work offline is on' : 'No internet connection';
    const sentence = `${why}, so Tavlo didn't call an online AI service (${task}).`;
    throw Object.assign(userError('EXTERNAL_AI_BLOCKED', sentence), { reason }) satisfies ExternalAiBlockedError;
  }

  return { blockedReason, canCallExternalAi: () => blockedReason() === '', assertExternalAllowed };
}
