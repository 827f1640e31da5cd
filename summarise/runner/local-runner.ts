import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { fileDigest } from '../../core/download';
import { inBackground } from '../../core/in-background';
import * as litePipeline from '../../core/lite-pipeline';
import type { Settings } from '../../core/settings-values';
import { codeOf, userError } from '../../core/user-error';
import type { LocalModel } from '../models/local-model';
import type { ModelManager } from '../models/model-manager';
import type { OnDeviceModels, TierId } from '../models/on-device-models';
import { loadLanguageModel } from './language-model';
import type { ModelRunner, Patience } from './model-runner';
import { createResidentModel } from './resident-model';
import { isSmallMachine, loadOptions } from './runtime-options';

const LITE_IDLE_MS = 5 * 60_000;

/** `id` identifies the model in memory. For a tier, it is the name of the file. */
type LoadableModel = LocalModel & { path: string; tier?: TierId };

export type AvailableRunner = { run: ModelRunner; model: LocalModel };

type RunnerSettings = Pick<Settings, 'workOffline' | 'tavloAiOn' | 'localModelId'>;

/** Tells whether something is being recorded, and waits until nothing is. */
export type CaptureWatch = { isCapturing: () => boolean; whenNoCapture: () => Promise<unknown> };

type Outside = {
  tiers: Pick<OnDeviceModels, 'isKnown' | 'pick' | 'modelPath'>;
  others: Pick<ModelManager, 'pick' | 'modelPath'>;
  captureWatch?: CaptureWatch;
  threads?: () => number;
  totalBytes?: number;
  environment?: NodeJS.ProcessEnv;
  /** The module that runs in the process of the model. */
  processModule?: string;
};

export type LocalRunner = ReturnType<typeof createLocalRunner>;

const NO_CAPTURE: CaptureWatch = { isCapturing: () => false, whenNoCapture: async () => {} };

/** Runs the language model that is chosen in the settings. */
export function createLocalRunner({
  tiers,
  others,
  captureWatch = NO_CAPTURE,
  threads,
  totalBytes,
  environment = process.env,
  processModule,
}: Outside) {
  const isLite = () => litePipeline.enabled(environment);
  const needsMemory = () => isSmallMachine(totalBytes) && captureWatch.isCapturing();

  const memory = createResidentModel<LoadableModel>({
    load: async (model, signal) => {
      if (!existsSync(model.path)) throw userError('NO_MODEL', 'The on-device AI model file could not be found.');
      const options = loadOptions(model, model.path, { threads: threads?.(), totalBytes, environment });
      const language = await loadLanguageModel(options, signal, processModule).catch((error) => {
        if (!signal.aborted) suspect(model);
        throw error;
      });
      if (!language) return null;
      const run: typeof language.run = async (...asked) => {
        const answer = await language.run(...asked);
        if (!answer) suspect(model);
        return answer;
      };
      return { ...language, run };
    },
    idleMs: () => (isLite() ? LITE_IDLE_MS : null),
    recording: { needsMemory, whenOver: captureWatch.whenNoCapture },
  });

  /** The files that were already checked. Each is checked only once per run, because they are large. */
  const suspected = new Set<string>();

  /**
   * Checks the file of a model that doesn't load or says nothing. A damaged file may have the right size, and counts as
   * installed until it is deleted.
   */
  function suspect({ path, sha256 }: LoadableModel) {
    if (suspected.has(path)) return;
    suspected.add(path);
    inBackground('tavlo: damaged on-device AI', async () => {
      if ((await fileDigest(path)) === sha256) return;
      await rm(path, { force: true });
      await memory.dispose();
    });
  }

  /** Whether summaries may be written on this machine. */
  const enabled = ({ workOffline, tavloAiOn }: RunnerSettings) =>
    ['1', 'true'].includes(environment.TAVLO_LOCAL_MODEL ?? '') || workOffline || tavloAiOn;

  /** Returns the preferred model if it is installed, or else another one of the same kind (`tiers` or `others`). */
  function pickFor(preferred: string): LoadableModel | null {
    if (tiers.isKnown(preferred)) {
      const model = tiers.pick(preferred);
      return model ? { ...model, id: model.file, tier: model.id, path: tiers.modelPath(model) } : null;
    }
    const model = others.pick(preferred);
    return model ? { ...model, path: others.modelPath(model) } : null;
  }

  const pickModel = ({ localModelId }: RunnerSettings) => pickFor(localModelId || (isLite() ? 'fast' : ''));

  return {
    enabled,
    pickModel,

    /**
     * Loads the model and returns its runner. This may fail or take too long. Returns null if no model can be used now,
     * so the caller must do without.
     */
    async availableRunner(settings: RunnerSettings, patience?: Patience): Promise<AvailableRunner | null> {
      if (!enabled(settings) || needsMemory()) return null;
      // Use a model that is busy, even if the user has just chosen another one. Otherwise, they would have to wait for
      // the end of a long summary.
      const model = memory.modelAtWork() ?? pickFor(settings.localModelId);
      if (!model) return null;
      const run = await memory.runnerFor(model, patience).catch((error) => {
        // A recording has begun that needs the memory.
        if (codeOf(error) === 'MODEL_TAKEN') return null;
        throw error;
      });
      if (!run) return null;
      return { run, model: { ...model, id: model.tier ?? model.id } };
    },

    /**
     * On the lite tier, loads the model in advance, so that the next summary finds it loaded or loading. During a
     * recording, no summary begins.
     */
    async preloadLiteRunner(settings: RunnerSettings): Promise<void> {
      const isWanted = isLite() && enabled(settings) && !captureWatch.isCapturing();
      const model = isWanted ? pickModel(settings) : null;
      if (model) await memory.loadAhead(model);
    },

    loadAhead: memory.loadAhead,
    isLoaded: memory.isLoaded,
    disposeRunner: memory.dispose,

    /** Called when a recording begins. The lite tier unloads a model that isn't in use, a small machine any model. */
    async makeRoom() {
      if (isLite() || needsMemory()) await memory.makeRoom();
    },
  };
}
