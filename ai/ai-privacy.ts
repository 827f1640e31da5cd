/** Raised when a privacy default has to be applied again to saved settings. */
export const PRIVACY_VERSION = 2;

/**
 * Before version 2 the settings held "off" for the on-device model without anybody having chosen it; version 2 turns
 * it on once. An "off" saved since then is the user's own.
 */
export function applyPrivacyDefaults<Stored extends Record<string, unknown>>(stored: Stored | null | undefined) {
  const stamped: Record<string, unknown> = { ...stored };
  const version = Number(stamped.aiPrivacyVersion) || 0;
  if (version < 2) stamped.localModelEnabled = true;
  if (version < PRIVACY_VERSION) stamped.aiPrivacyVersion = PRIVACY_VERSION;
  return stamped;
}

/** The local settings that follow the switch of the hosted AI service. */
export function flagsFromTavloAi(enabled: unknown) {
  return { localModelEnabled: enabled === true, builtInLocalModel: false };
}
