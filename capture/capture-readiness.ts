import * as litePipeline from '../core/lite-pipeline';
import type { SpeakerTools, ToolEvent } from '../speech/tools/first-models';
import type { Whisper } from '../speech/tools/whisper';

/** Shown to the user while background downloads delay the end of a meeting. */
export const DOWNLOAD_NOTICE = 'Download still in process';

type Outside = {
  whisper: Pick<Whisper, 'selectModel' | 'status' | 'modelOnDisk' | 'modelFile' | 'install'>;
  speakerTools?: SpeakerTools & { status: () => { ready: boolean } };
  /** The model that writes summaries on this machine. `startDownload` resolves when the download has begun. */
  textModel?: { isInstalled: () => boolean; startDownload: () => Promise<unknown> };
  send: (...event: ToolEvent) => void;
  environment?: NodeJS.ProcessEnv;
};

export type CaptureReadiness = ReturnType<typeof createCaptureReadiness>;
export type Readiness = { ok: boolean; error?: string };

/**
 * On the lite tier, meetings and captures for AI start once the small speech model and its tools are installed. Tools
 * that are needed only after the recording download in the background.
 */
export function createCaptureReadiness({ whisper, speakerTools, textModel, send, environment }: Outside) {
  const running = new Map<string, Promise<unknown>>();

  /** Runs one job of each kind at a time. Calls during a job get its result. */
  function once<Result>(kind: string, work: () => Promise<Result>): Promise<Result> {
    const found = running.get(kind) as Promise<Result> | undefined;
    const job = found ?? work().finally(() => running.delete(kind));
    running.set(kind, job);
    return job;
  }

  function startSoftDownloads() {
    if (!litePipeline.enabled(environment)) return;
    // A failed download is retried at the next capture.
    const quietly = (kind: string, work: () => Promise<unknown>) => void once(kind, work).catch(() => {});
    if (speakerTools && !speakerTools.status().ready) {
      quietly('speakers', () => speakerTools.ensureInstalled((progress) => send('onDiarizeProgress', progress)));
    }
    if (textModel && !textModel.isInstalled()) quietly('text', textModel.startDownload);
  }

  async function awaitCaptureReady(): Promise<Readiness> {
    if (!litePipeline.enabled(environment)) return { ok: true };
    try {
      const model = litePipeline.whisperModelId();
      whisper.selectModel(model);
      if (!whisper.status().ready || !whisper.modelOnDisk(model)) {
        await once('speech', () => whisper.install((progress) => send('onWhisperProgress', progress)));
      }
      if (!whisper.modelOnDisk(model)) {
        const file = whisper.modelFile(model);
        return { ok: false, error: `${file} is not on disk yet. Check your network and try again.` };
      }
      startSoftDownloads();
      return whisper.status().ready ? { ok: true } : { ok: false, error: 'Tavlo AI did not finish preparing.' };
    } catch (error) {
      return { ok: false, error: (error instanceof Error && error.message) || 'Could not prepare transcription.' };
    }
  }

  return {
    awaitCaptureReady,
    startSoftDownloads,
    isDownloading: () => running.size > 0,
    /** Resolves once all current installs and downloads have finished or failed. */
    whenDownloaded: async () => void (await Promise.allSettled(running.values())),
  };
}
