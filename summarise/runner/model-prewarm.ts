import { availableParallelism, freemem, loadavg } from 'node:os';
import type { Settings } from '../../core/settings-values';

const RETRY_MS = 15_000;
const MAX_TRIES = 8;
/** The memory that must stay free besides the model. */
const SPARE_BYTES = 768 * 1024 ** 2;
const MAX_LOAD_PER_CORE = 0.85;

type Machine = { freeBytes: number; cores: number; load: number };

const thisMachine = (): Machine => ({ freeBytes: freemem(), cores: availableParallelism(), load: loadavg()[0] ?? 0 });

/** Returns what the machine lacks to load a model besides its current work, or null. */
export function shortage({ bytes }: { bytes: number }, { freeBytes, cores, load }: Machine): 'memory' | 'cpu' | null {
  if (freeBytes < bytes + SPARE_BYTES) return 'memory';
  // A system that doesn't measure its load reports 0.
  return load / Math.max(1, cores) > MAX_LOAD_PER_CORE ? 'cpu' : null;
}

type Outside<Model> = {
  settings: () => Pick<Settings, 'localModelPrewarm'>;
  /** Returns the model that will write the summary. Null if a service does, or if there is none. */
  pick: () => Model | null;
  isLoaded: (id: string) => boolean;
  load: (model: Model) => Promise<unknown>;
  machine?: () => Machine;
  environment?: NodeJS.ProcessEnv;
};

/**
 * Loads the text model when a meeting has ended, while its recording is being transcribed, so that the summary can
 * begin sooner. A failure is only logged, because the summary then loads the model itself.
 */
export function createPrewarmer<Model extends { id: string; bytes: number }>({
  settings,
  pick,
  isLoaded,
  load,
  machine = thisMachine,
  environment = process.env,
}: Outside<Model>) {
  let isBusy = false;

  const isOff = () => ['1', 'true'].includes(environment.TAVLO_NO_PREWARM ?? '') || !settings().localModelPrewarm;

  async function check(tries: number): Promise<void> {
    const model = isOff() ? null : pick();
    if (!model || isLoaded(model.id)) return;
    const lacking = shortage(model, machine());
    if (!lacking) return void (await load(model));
    if (tries === MAX_TRIES) return console.info(`[local model] pre-warm skipped: ${lacking}`);
    await new Promise((later) => setTimeout(later, RETRY_MS).unref());
    await check(tries + 1);
  }

  return {
    /** Called when the user has stopped a meeting. */
    async onStop(): Promise<void> {
      if (isBusy) return;
      isBusy = true;
      try {
        await new Promise(setImmediate);
        await check(1);
      } catch (error) {
        console.warn('[local model] pre-warm failed:', error instanceof Error ? error.message : error);
      } finally {
        isBusy = false;
      }
    },
  };
}
