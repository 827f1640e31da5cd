import { recordOrEmpty } from '../core/unchecked-values';

/**
 * Recordings are always saved on this device. Earlier versions could also save to an online bucket. These functions
 * remove that mode from the settings, wherever they come from.
 */

type SaveNotice = { localSaveNoticePending: boolean; localSaveNoticeDismissed: boolean };

/** Users who saved online are told once that this has changed. */
export function migrateStoredSettings(stored: unknown): SaveNotice {
  const record = recordOrEmpty(stored);
  const migratedFromOnline = record.destination === 'online';
  const localSaveNoticeDismissed = Boolean(record.localSaveNoticeDismissed);
  return {
    localSaveNoticePending: !localSaveNoticeDismissed && (migratedFromOnline || Boolean(record.localSaveNoticePending)),
    localSaveNoticeDismissed,
  };
}

export function stripUploadOnSave<Patch extends object>(patch: Patch): Patch {
  const { destination, ...rest } = recordOrEmpty(patch);
  return (destination === 'local' ? { destination, ...rest } : rest) as Patch;
}
