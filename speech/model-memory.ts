import { setTimeout as wait } from 'node:timers/promises';
import * as litePipeline from '../core/lite-pipeline';

/** Limits the wait for speaker separation, so that a stalled install doesn't block every finished meeting. */
const DIARIZER_IDLE_LIMIT_MS = 5 * 60_000;

type Step = () => Promise<unknown>;

type MemoryUsers<Settings> = {
  speechRuntime?: { stop: Step; whenIdle?: Step };
  diarizer?: { ensureInstalled: Step; whenIdle: Step };
  summariser?: { preloadLiteRunner: (settings: Settings) => Promise<unknown> };
  /** Whether the text model will be needed. If not, the hosted service writes the summary. */
  wanted?: (settings: Settings) => boolean;
};

export type ModelMemory<Settings> = ReturnType<typeof createModelMemory<Settings>>;

/**
 * On the lite tier, the speech model, speaker separation and the text model use the machine's memory one after another,
 * never at the same time. If one of them fails to stop, the next one starts anyway.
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

  /** Starts to load the text model without waiting for it, so that the summary can begin sooner. */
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

    /** On the lite tier, stops the speech server before the work, unless a capture may need it. */
    async afterWhisperUnloaded<Result>(work: () => Promise<Result>): Promise<Result> {
      if (isLite()) await releaseWhisper();
      return work();
    },

    /**
     * Installs the speaker tools before a meeting ends, if they are missing. If that fails, a later download tries
     * again.
     */
    async ensureSpeakerTools() {
      if (isLite()) await quietly(diarizer?.ensureInstalled);
    },
  };
}
