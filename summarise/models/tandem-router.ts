import type { Settings } from '../../core/settings-values';
import type { TierId } from './on-device-models';

/**
 * Rules for using several on-device models: the two that can be downloaded, and a built-in one on systems that have it.
 */

type Choice = Pick<Settings, 'localModelId' | 'builtInLocalModel'>;

const isTier = (id: string | undefined): id is TierId => id === 'fast' || id === 'accurate';

/** Returns the tier that the user has chosen, even if it isn't downloaded. Null if they have chosen another model. */
export const chosenTier = ({ localModelId }: Pick<Choice, 'localModelId'>): TierId | null =>
  isTier(localModelId) ? localModelId : null;

export const recommendDownload = (offered: readonly string[]): TierId | null =>
  (['accurate', 'fast'] as const).find((id) => offered.includes(id)) ?? null;

/** With a built-in model, a second download would be a waste. */
export const allowBothDownloads = ({ builtInLocalModel }: Pick<Choice, 'builtInLocalModel'>) => !builtInLocalModel;

/** The tasks for models, each with the kind of model that is best at it. */
const TASKS = {
  instantAsk: 'rapid',
  rewriteQuery: 'rapid',
  chooseRetrieval: 'rapid',
  topicTags: 'rapid',
  fullSummary: 'downloaded',
  hardAsk: 'downloaded',
  refineSummary: 'accurate-idle',
} as const;

type Machine = { present?: Partial<Record<TierId, boolean>>; idle?: boolean; charging?: boolean };

/**
 * Returns the model for a task, or null if there is none. Refining waits until the computer is idle and charging.
 * Nothing uses this yet: every task runs on the model that the user has chosen.
 */
export function routeTask(
  task: string,
  settings: Choice,
  { present = {}, idle = false, charging = false }: Machine = {},
): TierId | 'rapid' | null {
  const rapid = allowBothDownloads(settings) ? null : 'rapid';
  const wanted = chosenTier(settings);
  const chosen = present.fast || present.accurate ? wanted : null;
  const route = Object.hasOwn(TASKS, task) ? TASKS[task as keyof typeof TASKS] : undefined;
  if (route === 'accurate-idle') {
    return wanted === 'accurate' && present.accurate && idle && charging ? 'accurate' : null;
  }
  if (route === 'rapid') return rapid ?? (present.fast ? 'fast' : chosen);
  if (route === 'downloaded' && present.accurate) return 'accurate';
  return chosen ?? rapid;
}
