import type { Settings } from '../../core/settings-values';
import type { TierId } from './on-device-models';

/** Rules for the on-device models together: the two that can be downloaded, and a built-in one where there is one. */

type Choice = Pick<Settings, 'localModelId' | 'builtInLocalModel'>;

const isTier = (id: string | undefined): id is TierId => id === 'fast' || id === 'accurate';

/** The tier that the user has chosen, if it is one. */
export const downloadedId = ({ localModelId }: Pick<Choice, 'localModelId'>): TierId | null =>
  isTier(localModelId) ? localModelId : null;

/** Only one of the tiers may be in memory at a time. */
export const canLoadDownloaded = (id: string, resident?: string) => isTier(id) && (!resident || resident === id);

export const recommendDownload = (offered: readonly string[]): TierId | null =>
  (['accurate', 'fast'] as const).find((id) => offered.includes(id)) ?? null;

/** Beside a built-in model a second download would be wasted. */
export const allowBothDownloads = ({ builtInLocalModel }: Pick<Choice, 'builtInLocalModel'>) => !builtInLocalModel;
