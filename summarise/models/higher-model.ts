import { availableParallelism, freemem, totalmem } from 'node:os';
import { freeDiskBytes } from '../../core/free-disk';
import type { SettingsStore } from '../../core/settings-values';
import { reclaimableBytes } from '../../platform/macos/mac-memory';
import { isSoldWith, type LocalModel } from './local-model';
import { HIGHER_MODEL_ID, type ModelManager } from './model-manager';
import { createProgressFilter } from './progress-filter';

const GIB = 1024 ** 3;
const MIN_TOTAL_BYTES = 16 * GIB;
const HEADROOM_BYTES = 7 * GIB;
/** The memory that the system and other open programs need. */
const OS_APP_ALLOWANCE_BYTES = 3 * GIB;
const DISK_SPARE_BYTES = 2 * GIB;

/** The offer to download a larger model, in the form that windows get. Only strong machines have it. */
export type HigherModelOffer = { show: boolean; bytes: number; downloading: boolean; progress: number; error: string };

/** `done` is set when the download is complete, and `error` when it has failed. */
export type HigherModelProgress = { progress: number; done?: true; error?: string };

export type MachineProbe = {
  totalBytes: number;
  headroomBytes: number;
  cpuCores: number;
  /** Null if the system can't tell. */
  freeDiskBytes: number | null;
};

export async function probeMachine(folder: string): Promise<MachineProbe> {
  return {
    totalBytes: totalmem(),
    headroomBytes: Math.max(0, freemem() + (await reclaimableBytes()) - OS_APP_ALLOWANCE_BYTES),
    cpuCores: availableParallelism(),
    freeDiskBytes: freeDiskBytes(folder),
  };
}

const NO_DISK = 'not enough disk';
const lacksDisk = (free: number | null, { bytes }: Pick<LocalModel, 'bytes'>) =>
  free !== null && free < bytes + DISK_SPARE_BYTES;

/** Returns the reasons why a machine can't run the model well. */
export function objections(probe: MachineProbe, model: Pick<LocalModel, 'bytes'>): string[] {
  return [
    !isSoldWith(MIN_TOTAL_BYTES, probe.totalBytes) && 'total memory under 16 GB',
    probe.headroomBytes < HEADROOM_BYTES && 'memory headroom under 7 GB',
    lacksDisk(probe.freeDiskBytes, model) && NO_DISK,
    probe.cpuCores < 4 && 'fewer than 4 CPU cores',
  ].filter((reason) => reason !== false);
}

type Outside = {
  settings: Pick<SettingsStore, 'current' | 'saveSettings'>;
  models: Pick<ModelManager, 'get' | 'isPresent' | 'download'>;
  chooseModel: (id: string) => void;
  probe: () => Promise<MachineProbe>;
  freeDisk: () => number | null;
  send: (progress: HigherModelProgress) => void;
};

export function createHigherModelOffer({ settings, models, chooseModel, probe, freeDisk, send }: Outside) {
  let probed: Promise<MachineProbe | null> | null = null;
  let downloading = false;
  let progress = 0;
  let error = '';

  /** Only checks the machine once per run. Later, the free memory depends more on open programs than on the machine. */
  function startProbe() {
    probed ??= probe().catch(() => null);
    return probed;
  }

  async function state(): Promise<HigherModelOffer> {
    const machine = await startProbe();
    const isWanted = !settings.current().higherModelDeclined && !models.isPresent(HIGHER_MODEL_ID) && !downloading;
    const model = models.get(HIGHER_MODEL_ID);
    const fits = machine !== null && objections(machine, model).length === 0;
    return { show: isWanted && fits, bytes: model.bytes, downloading, progress, error };
  }

  async function download() {
    const isWorthTelling = createProgressFilter();
    try {
      if (lacksDisk(freeDisk(), models.get(HIGHER_MODEL_ID))) throw new Error(NO_DISK);
      await models.download(HIGHER_MODEL_ID, {
        onProgress: (fraction) => {
          progress = fraction;
          if (isWorthTelling(fraction)) send({ progress });
        },
      });
      chooseModel(HIGHER_MODEL_ID);
      downloading = false;
      send({ progress: 1, done: true });
    } catch (problem) {
      downloading = false;
      error = problem instanceof Error ? problem.message : String(problem);
      send({ progress, error });
    }
  }

  return {
    state,

    /** Starts the download without waiting for it. */
    async accept(): Promise<HigherModelOffer> {
      const before = await state();
      // A second call must not start a second download.
      if (!before.show || downloading) return { ...before, show: false, downloading };
      [downloading, progress, error] = [true, 0, ''];
      void download();
      return { ...before, show: false, downloading };
    },

    decline(): true {
      settings.saveSettings({ higherModelDeclined: true });
      return true;
    },
  };
}
