import type { Settings } from '../core/settings-values';

/** Raised when a privacy default has to be applied again to saved settings. */
export const PRIVACY_VERSION = 2;

/**
 * Before version 2, the settings contained "off" for Tavlo AI although no user had chosen it, so version 2 turns it on
 * once. An "off" that was saved since then is the user's own choice.
 */
export function applyPrivacyDefaults<Stored extends Record<string, unknown>>(stored: Stored | null | undefined) {
  const stamped: Record<string, unknown> = { ...stored };
  const version = Number(stamped.aiPrivacyVersion) || 0;
  if (version < 2) stamped.tavloAiOn = true;
  if (version < PRIVACY_VERSION) stamped.aiPrivacyVersion = PRIVACY_VERSION;
  return stamped;
}

type PrivacySettings = Pick<Settings, 'workOffline' | 'tavloAiOn'>;

/**
 * Whether the user has decided that nothing goes to the hosted AI. What is recorded during that time is never sent
 * there automatically, not even after the user has changed the setting.
 */
export const isPrivateMode = ({ workOffline, tavloAiOn }: PrivacySettings): boolean =>
  workOffline === true || tavloAiOn === false;

/** Whether any AI may write. While working offline, the on-device model may, even if Tavlo AI is switched off. */
export const mayAnyAiWrite = ({ workOffline, tavloAiOn }: PrivacySettings): boolean =>
  workOffline === true || tavloAiOn !== false;

/** The local settings that follow the switch of the hosted AI service. */
export function flagsFromTavloAi(enabled: unknown) {
  return { tavloAiOn: enabled === true, builtInLocalModel: false };
}

export const LOCAL_FAILED_NOTE =
  '_The on-device model could not write this summary, so this is a quick local summary. Nothing was sent to Tavlo AI. You can turn on Tavlo AI in Settings._';
/** Goes below summaries that were made while the user had AI off. */
export const NO_ENGINE_NOTE =
  '_Tavlo AI is off, so this is a quick local summary. Nothing was sent anywhere. Turn on Tavlo AI in Settings._';
/** Goes below a private summary while Tavlo AI is on. A button there lets the user ask Tavlo AI after all. */
const PRIVATE_NOTE =
  '_The on-device model could not write this summary, so this is a quick local summary. Nothing was sent to Tavlo AI._';
/** The transcript may have been sent, so this text doesn't say that nothing was. */
export const BOTH_FAILED_NOTE =
  '_Neither Tavlo AI nor the on-device model could write this summary, so this is a quick local summary._';
const NOTES: Record<string, string> = {
  disabled: NO_ENGINE_NOTE,
  private: PRIVATE_NOTE,
  'both-failed': BOTH_FAILED_NOTE,
};

/** Adds a note to a quick summary that explains why there is no better one, unless it has such a note. */
export function withLocalFailedNote(summary: string, reason = ''): string {
  const text = summary.trim();
  if ([LOCAL_FAILED_NOTE, ...Object.values(NOTES)].some((note) => text.includes(note))) return text;
  return [text, NOTES[reason] ?? LOCAL_FAILED_NOTE].filter(Boolean).join('\n\n');
}

const NOTICES: Record<string, string> = {
  disabled:
    'Tavlo AI is off, so this summary could not be written. Turn on Tavlo AI in Settings. Nothing was sent anywhere.',
  unready:
    "Tavlo AI isn't ready to summarise on this device. Download Fast Tavlo AI or Accurate Tavlo AI in Settings. Nothing was sent to Tavlo AI.",
  'both-failed': 'Neither Tavlo AI nor the on-device model could finish this summary. Try again later.',
};
const LOCAL_FAILED_MESSAGE = "The on-device model couldn't finish this summary. Nothing was sent to Tavlo AI.";

/** What a window shows when on-device AI gave no summary. */
export type LocalAiFailedNotice = {
  recordingId: string;
  kind: 'capture' | 'meeting' | 'summary';
  reason: string;
  message: string;
  /** The button that leads to the switch of Tavlo AI. */
  action: 'try-tavlo-ai';
};

export function localFailedNotice({
  recordingId = '',
  kind = 'summary',
  reason = '',
}: Partial<Pick<LocalAiFailedNotice, 'recordingId' | 'kind' | 'reason'>> = {}): LocalAiFailedNotice {
  return { recordingId, kind, reason, message: NOTICES[reason] ?? LOCAL_FAILED_MESSAGE, action: 'try-tavlo-ai' };
}
