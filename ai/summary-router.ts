import * as litePipeline from '../core/lite-pipeline';
import type { Settings } from '../core/settings-values';
import type { LongWork } from '../core/silence-limit';
import { codeOf, userError } from '../core/user-error';
import type { Checkpoint } from '../summarise/chunked-notes/summarise-in-chunks';
import { summarise as summariseHere } from '../summarise/local-summariser';
import type { CaptureWatch, LocalRunner } from '../summarise/runner/local-runner';
import type { AiGate } from './ai-gate';
import { collapseTranscript } from './collapse-transcript';
import { countQuietly, type LocalAiUsage } from './local-ai-usage';
import type { NotesMeta } from './notes-meta';
import type { WrittenNotes } from './service-notes';
import { OFFLINE_AI_NOT_READY, ON_DEVICE_AI_SUMMARY_FAILED } from './user-facing-error';

/** A transcript with no more words than this is a greeting or two. It needs no notes, and no second attempt. */
const MOST_WORDS_WITHOUT_NOTES = 10;

export type RoutedSummary = {
  /** Who has written it: the hosted service, on-device AI, or no AI, in which case it is the quick summary. */
  via: 'service' | 'here' | 'quick';
  /** In Markdown. */
  summary: string;
  title: string | null;
  tags: string[];
  /** Whether AI was needed but has written nothing, for the reason in `localReason`. */
  localFailed: boolean;
  /** `disabled`, `unready`, `failed`, or `both-failed` when the hosted service had been asked before. */
  localReason?: string;
};

export type SummaryRequest = {
  transcript: string;
  meta: NotesMeta;
  /** Whether the user has AI on. Without it nothing is asked, here or elsewhere. */
  isAiOn: boolean;
  /** Has the hosted service write. */
  askService: () => Promise<WrittenNotes>;
  /** The quick summary. */
  quick: () => string | Promise<string>;
  /**
   * The long task that this is part of. Each answer of the model counts as progress, because a long transcript takes
   * many.
   */
  job?: LongWork & { checkpoint?: Checkpoint };
  /** Called with the progress of on-device AI, from 0 to 1. */
  onProgress?: (share: number) => void;
  /** What to return if the user works offline and there is no model. By default, `summarise` throws then. */
  ifUnready?: 'quick';
};

type Outside = {
  settings: () => Settings;
  gate: Pick<AiGate, 'canCallExternalAi'>;
  runner: Pick<LocalRunner, 'availableRunner' | 'pickModel' | 'disposeRunner'>;
  /** On a small computer, there is no model while something is being recorded. */
  captureWatch: CaptureWatch;
  usage: Pick<LocalAiUsage, 'accountId' | 'recordLocalPath' | 'flush'>;
  /** Returns the organisation's instructions for notes. */
  orgPrompt: () => string;
};

export type SummaryRouter = ReturnType<typeof createSummaryRouter>;

/** Has notes written in the best way that is allowed, and falls back on the next one. */
export function createSummaryRouter({ gate, runner, captureWatch, usage, orgPrompt, ...outside }: Outside) {
  /** The settings for on-device AI. It takes the place of Tavlo AI, so it doesn't matter whether that is on. */
  const settingsForHere = (): Settings => ({ ...outside.settings(), tavloAiOn: true });

  async function readyRunner({ job }: SummaryRequest) {
    const available = await runner.availableRunner(settingsForHere(), job);
    // A recording can unload the model for a while. If no model is installed, waiting for its end is no use.
    if (available || !captureWatch.isCapturing() || !runner.pickModel(settingsForHere())) return available;
    await captureWatch.whenNoCapture();
    return runner.availableRunner(settingsForHere(), job);
  }

  /** Without `localReason`, the summary gets no remark about a failure. */
  const quickly = async ({ quick }: SummaryRequest, localReason?: string): Promise<RoutedSummary> => ({
    via: 'quick',
    summary: await quick(),
    title: null,
    tags: [],
    localFailed: localReason !== undefined,
    ...(localReason === undefined ? {} : { localReason }),
  });

  /** Returns null if there is no model. */
  async function writeHere(request: SummaryRequest): Promise<RoutedSummary | null> {
    const accountId = usage.accountId();
    const available = await readyRunner(request);
    if (!available) return null;
    const { transcript, job } = request;
    const orgInstructions = orgPrompt();
    const meta = { ...request.meta, ...(orgInstructions && { orgInstructions }) };
    const { run, model } = available;
    const heard: typeof run = Object.assign(
      (...question: Parameters<typeof run>) => run(...question).finally(job?.resetTimeLimit),
      run,
    );
    try {
      const written = await summariseHere(
        {
          transcript,
          meta,
          runner: heard,
          modelId: model.id,
          checkpoint: job?.checkpoint,
          onProgress(share) {
            job?.resetTimeLimit();
            request.onProgress?.(share);
          },
        },
        { collapseLoopedSpeech: collapseTranscript },
      );
      const { summary, title, tags } = written;
      noteUsage(written, request, accountId);
      return { via: 'here', summary, title, tags, localFailed: false };
    } finally {
      // On the lite tier, only one model is in memory at a time, and the next transcript needs another one.
      if (litePipeline.enabled()) await runner.disposeRunner().catch(() => {});
    }
  }

  function noteUsage(
    written: { title: string | null; tags: string[] },
    { meta, transcript }: SummaryRequest,
    accountId: string,
  ) {
    const { localUsageTask = 'meeting_summary', durationMs } = meta;
    countQuietly(usage, () =>
      usage.recordLocalPath(written, localUsageTask, { durationMs, chars: transcript.length, accountId }),
    );
  }

  async function summariseLocal(request: SummaryRequest): Promise<RoutedSummary> {
    const { workOffline } = outside.settings();
    let localReason = 'unready';
    try {
      const written = await writeHere(request);
      if (written) return written;
    } catch (error) {
      if (codeOf(error) === 'LIGHT_SUMMARY_REJECTED') {
        console.info('tavlo: the notes of on-device AI were refused:', (error as Error).message);
        const isWorthNotes = request.transcript.split(/\s+/).length > MOST_WORDS_WITHOUT_NOTES;
        if (!workOffline || !isWorthNotes) return quickly(request);
        throw userError('NOTES_REFUSED', ON_DEVICE_AI_SUMMARY_FAILED, error);
      }
      if (workOffline) throw error;
      console.warn('tavlo: on-device AI could not write notes', error);
      localReason = 'failed';
    }
    const mustHaveModel = workOffline && request.ifUnready !== 'quick';
    if (mustHaveModel && !runner.pickModel(settingsForHere())) {
      throw userError('OFFLINE_AI_NOT_READY', OFFLINE_AI_NOT_READY);
    }
    return quickly(request, localReason);
  }

  return {
    async summarise(request: SummaryRequest): Promise<RoutedSummary> {
      if (!request.isAiOn) return quickly(request, 'disabled');
      if (!gate.canCallExternalAi()) return summariseLocal(request);
      let serviceFailure: WrittenNotes | undefined;
      try {
        const notes = await request.askService();
        if (!notes.unreachable) return { ...notes, via: 'service', tags: [], localFailed: false };
        serviceFailure = notes;
      } catch (error) {
        // If the service was switched off in the middle, it has received a part already, and the notice must not say
        // that nothing was sent.
        const wasAsked = (error as { wasAsked?: boolean }).wasAsked === true;
        if (codeOf(error) === 'TAVLO_AI_OFF') return quickly(request, wasAsked ? 'both-failed' : 'disabled');
        if (['ACCOUNT_CHANGED', 'SUMMARY_UNCHANGED'].includes(codeOf(error) ?? '')) throw error;
      }
      // On-device AI begins only now, so the time that the service was silent doesn't count against it.
      request.job?.resetTimeLimit();
      const written = await summariseLocal(request);
      if (written.via !== 'quick' || !serviceFailure) return written;
      // The quick summary in `serviceFailure` also contains the service's reason for giving no notes.
      const bothFailed = serviceFailure.wasAsked && written.localReason === 'failed';
      return { ...written, summary: serviceFailure.summary, ...(bothFailed && { localReason: 'both-failed' }) };
    },
  };
}
