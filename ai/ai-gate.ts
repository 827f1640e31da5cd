import type { Settings } from '../core/settings-values';

/** Why no online AI service may be asked now; empty when one may. */
export type BlockReason = '' | 'work-offline' | 'no-connection';

export function blockedReason({ workOffline }: Pick<Settings, 'workOffline'>, isOnline: () => boolean): BlockReason {
  if (workOffline) return 'work-offline';
  return isOnline() ? '' : 'no-connection';
}
