import { setTimeout as wait } from 'node:timers/promises';
import * as litePipeline from '../core/lite-pipeline';

/** A stalled install of the speaker tools must not hold up every finished meeting. */
const DIARIZER_IDLE_LIMIT_MS = 5 * 60_000;

type Step = () => Promise<unknown>;

type MemoryUsers<Settings> = {
  speechRuntime?: { stop: Step; whenIdle?: Step };
  diarizer?: { ensureInstalled: Step; whenIdle: Step };
  summariser?: { preloadLiteRunner: (settings: Settings) => Promise<unknown> };
  /** Whether the text model will be needed: online the hosted service writes the summary. */
  wanted?: (settings: Settings) => boolean;
};

export type ModelMemory<Settings> = ReturnType<typeof createModelMemory<Settings>>;

/**
 * On the lite tier the speech model, the speaker separation and the text model hold the machine's memory one after
 * another, never together. What fails to give way is only waited for; the work itself always goes on.
 */
export function createModelMemory<Settings>(
  { speechRuntime, diarizer, summariser, wanted = () => true }: MemoryUsers<Settings>,
  environment = process.env,
) {
  const isLite = () => litePipeline.enabled(environment);
  const quietly = async (step?: Step) => {
    await step?.().catch(() => {});
  };

  async function releaseWhisper() {
    await quietly(speechRuntime?.stop);
    await quietly(speechRuntime?.whenIdle);
  }

  async function whenDiarizerIdle() {
    if (!isLite() || !diarizer) return;
    await Promise.race([quietly(diarizer.whenIdle), wait(DIARIZER_IDLE_LIMIT_MS, null, { ref: false })]);
  }

  /** Starts loading and does not wait for it: the summary that follows finds the model loaded or loading. */
  function preloadTextModel(settings: Settings) {
    if (!isLite() || !wanted(settings)) return;
    summariser?.preloadLiteRunner(settings).catch((error) => {
      console.warn('tavlo: lite summary preload failed', error instanceof Error ? error.message : error);
    });
  }

  return {
    releaseWhisper,
    whenDiarizerIdle,
    preloadTextModel,

    async afterWhisperUnloaded<Result>(work: () => Promise<Result>): Promise<Result> {
      if (isLite()) await releaseWhisper();
      return work();
    },

    /** Before a meeting ends its speaker tools should be there. A later download tries again. */
    async ensureSpeakerTools() {
      if (isLite()) await quietly(diarizer?.ensureInstalled);
    },
  };
}
