import type { RequestHandlers } from '../core/operation';
import type { Settings, SettingsStore } from '../core/settings-values';
import type { Dialogs, PlatformWindow } from '../platform';
import type { appOperations } from './app-operations';

type Parts = {
  settings: SettingsStore;
  dialogs: Pick<Dialogs, 'chooseFolder'>;
  /** Throws an error for the user if this database can't replace the current one. */
  requireUsableCatalogue: (next: Settings) => Promise<unknown>;
  reconnectCatalogue: () => Promise<unknown>;
  startCrashReports: () => unknown;
  publishAppConnections: () => unknown;
  applyPhoneReceiver: (on: boolean) => unknown;
  applyGlobalHotkeys: () => unknown;
  refreshTrayMenu: () => unknown;
  adConsentChanged: () => unknown;
  /** Resumes unfinished work, such as summaries that could not be written offline. */
  resumeWork: () => unknown;
};

export function settingsRequests({ settings, dialogs, ...dependents }: Parts) {
  return {
    getSettings: () => settings.publicSettings(),

    setSettings: async (patch) => {
      const given: Partial<Settings> = typeof patch === 'object' && patch !== null ? patch : {};
      const account = settings.forAccount();
      const next = { ...settings.current(), ...given };
      const switchesCatalogue = Boolean(given.database) || 'postgresUrl' in given;
      if (switchesCatalogue) await dependents.requireUsableCatalogue(next);
      const { secretStorageError } = account.save(given);
      if (switchesCatalogue) await dependents.reconnectCatalogue();
      dependents.startCrashReports();
      dependents.publishAppConnections();
      if ('receiveFromPhone' in given) await dependents.applyPhoneReceiver(settings.current().receiveFromPhone);
      await dependents.applyGlobalHotkeys();
      dependents.refreshTrayMenu();
      if ('velmoPersonalisedAds' in given) dependents.adConsentChanged();
      if ('workOffline' in given) dependents.resumeWork();
      // The settings as they are now: another change may have been saved while the database was opened.
      return { ...settings.publicSettings(), ...(secretStorageError && { secretStorageError }) };
    },

    pickLocalBucket: {
      async fromWindow(window) {
        const folder = await dialogs.chooseFolder({
          title: 'Choose the local video bucket',
          startIn: settings.libraryRoot(),
          over: window,
        });
        return folder ? settings.saveSettings({ destination: 'local', localBucket: folder }) : null;
      },
    },
  } satisfies RequestHandlers<typeof appOperations, PlatformWindow>;
}
