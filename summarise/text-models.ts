import { freeDiskBytes } from '../core/free-disk';
import type { Push } from '../core/operation';
import type { SettingsStore } from '../core/settings-values';
import type { PlatformWindow } from '../platform';
import { modelRequests } from './model-requests';
import type { DownloadConditions } from './models/download-guard';
import { createHigherModelOffer, probeMachine } from './models/higher-model';
import { createModelManager } from './models/model-manager';
import { createOnDeviceDownloads } from './models/on-device-downloads';
import { createOnDeviceModels } from './models/on-device-models';
import { createSearchModelDownload, type SearchModelFiles, type SearchModelStatus } from './models/search-model';
import { allowBothDownloads } from './models/tandem-router';
import type { summariseOperations } from './operations';
import { type CaptureWatch, createLocalRunner } from './runner/local-runner';
import { createPrewarmer } from './runner/model-prewarm';

type Parts = {
  userData: string;
  testModels?: string;
  settings: Pick<SettingsStore, 'current' | 'saveSettings'>;
  searchModel: SearchModelFiles;
  captureWatch: CaptureWatch;
  /** How many processors the model may use. */
  threads: () => number;
  downloadConditions: () => Promise<DownloadConditions>;
  blockedReason: () => SearchModelStatus['offline'];
  /** Called when a model becomes available, or when another one is chosen. */
  onModelAvailable: () => void;
  publicMessage: (error: unknown, fallback: string) => string;
  mainWindow: () => PlatformWindow | null;
  push: Push<typeof summariseOperations, PlatformWindow>;
};

/**
 * Creates and connects everything for the language models of this machine: their files, their downloads, the handlers
 * for requests from windows, and the model in use.
 */
export function createTextModels({ settings, mainWindow, push, publicMessage, ...parts }: Parts) {
  const places = { userData: parts.userData, testModels: parts.testModels };
  const tiers = createOnDeviceModels({ ...places, keepBoth: () => allowBothDownloads(settings.current()) });
  const others = createModelManager(places);
  const runner = createLocalRunner({ tiers, others, captureWatch: parts.captureWatch, threads: parts.threads });
  const chooseModel = (localModelId: string) => {
    settings.saveSettings({ localModelId });
    // The new model can only be loaded when the old one has left the memory.
    void runner.disposeRunner();
    parts.onModelAvailable();
  };
  /** Returns the model that will write the next summary. Null if a service does. */
  const pickNeeded = () => {
    const current = settings.current();
    return parts.blockedReason() && runner.enabled(current) ? runner.pickModel(current) : null;
  };

  const onDevice = createOnDeviceDownloads({
    models: tiers,
    others,
    settings,
    isChosenPresent: () => [tiers, others].some(({ isPresent }) => isPresent(settings.current().localModelId)),
    chooseModel,
    freeRunner: runner.disposeRunner,
    send: (status) => push(mainWindow(), 'onOnDeviceProgress', status),
    publicMessage,
    conditions: parts.downloadConditions,
  });
  const higherModel = createHigherModelOffer({
    settings,
    models: others,
    chooseModel: onDevice.choose,
    probe: () => probeMachine(parts.userData),
    freeDisk: () => freeDiskBytes(parts.userData),
    send: (progress) => push(mainWindow(), 'onHigherModelProgress', progress),
  });
  const search = createSearchModelDownload({
    files: parts.searchModel,
    settings: settings.current,
    blockedReason: parts.blockedReason,
    send: (status) => push(mainWindow(), 'onSearchModelProgress', status),
    publicMessage,
  });

  const prewarmer = createPrewarmer({
    settings: settings.current,
    pick: pickNeeded,
    isLoaded: runner.isLoaded,
    load: runner.loadAhead,
  });

  return {
    runner,
    meetingStopped: () => void prewarmer.onStop(),
    requests: modelRequests({ onDevice, search, higherModel }),
    /** Returns the models that no window offers. */
    otherModels: () => ({ models: others.status(), dir: others.folder, offline: parts.blockedReason() }),
    downloadOtherModel: (id: string) => others.download(id),
    ensureDefaultModel: onDevice.ensureDefaultModel,
    removeLeftParts: tiers.removeLeftParts,
    /** The model that a capture needs before it ends. */
    forCaptures: {
      isInstalled: () => tiers.pick('fast') !== undefined,
      startDownload: () => onDevice.startDownload('fast'),
    },
  };
}
