export { resolveRecordingQuality as normalizeQuality } from '../../core/settings-values';

/** The colours that the user can choose for the circle around a click. */
export const CLICK_CIRCLE_COLOURS = ['#9DF41C', '#00C2FF', '#2F7BFF', '#5B35FF', '#FF4D6D', '#FFB020'] as const;

/** Returns the colour from this list that was saved, or the first one. */
export const clickCircleColour = (saved?: string) =>
  CLICK_CIRCLE_COLOURS.find((colour) => colour.toLowerCase() === saved?.toLowerCase()) ?? CLICK_CIRCLE_COLOURS[0];

export const SETTINGS_TABS = ['account', 'general', 'miscellaneous'] as const;
export type SettingsTab = (typeof SETTINGS_TABS)[number];

/** The cards of the settings page to which other screens lead, by their element ids. */
export type SettingsAnchor = 'connected-apps' | 'tavlo-ai' | 'on-device-ai' | 'encryption' | 'tavlo-velmo-ads-settings';

export const SETTINGS_ANCHOR_EVENT = 'tavlo-settings-anchor';

export const tabOfCard = (card: string): SettingsTab =>
  ['encryption', 'tavlo-velmo-ads-settings'].includes(card) ? 'miscellaneous' : 'account';

let awaited: string | null = null;

/** Scrolls to a card of the settings page, as soon as the page is open. */
export function openSettingsAnchor(card: SettingsAnchor) {
  awaited = card;
  window.dispatchEvent(new CustomEvent(SETTINGS_ANCHOR_EVENT, { detail: card }));
}

/** Returns the card that was requested before the page could listen, and forgets it. */
export function takeAwaitedCard() {
  const card = awaited;
  awaited = null;
  return card;
}
