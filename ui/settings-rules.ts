/** The colours offered for the circle around a click. */
export const CLICK_CIRCLE_COLOURS = ['#9DF41C', '#00C2FF', '#2F7BFF', '#5B35FF', '#FF4D6D', '#FFB020'] as const;

/** Cards of the settings page that other screens lead to, by their element ids. */
export type SettingsAnchor = 'tavlo-ai' | 'on-device-ai' | 'tavlo-velmo-ads-settings';

export const SETTINGS_ANCHOR_EVENT = 'tavlo-settings-anchor';

/** Brings one card of the open settings page into view. */
export function openSettingsAnchor(card: SettingsAnchor) {
  window.dispatchEvent(new CustomEvent(SETTINGS_ANCHOR_EVENT, { detail: card }));
}

const MANAGED_PROVIDERS = ['slack', 'google_calendar', 'outlook_calendar'];

type Managers = {
  signedIn: boolean;
  workspaceConnectionProviders?: readonly string[];
  platformConnectionProviders?: readonly string[];
};

/** Whether somebody else sets this connection up, so that the user needs no client id of their own. */
export function isConnectionManaged(
  provider: string,
  { signedIn, workspaceConnectionProviders = [], platformConnectionProviders = [] }: Managers,
) {
  const suppliers = [...workspaceConnectionProviders, ...platformConnectionProviders];
  return MANAGED_PROVIDERS.includes(provider) && (signedIn || suppliers.includes(provider));
}
