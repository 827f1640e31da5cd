import { type LongWork, withSilenceLimit } from '../core/silence-limit';
import { readJsonRecord, writeStateFileSync } from '../core/state-file';
import { numberOr0, stringOrEmpty } from '../core/unchecked-values';
import { codeOf } from '../core/user-error';
import type { Hold, Job, NotedJob, Work } from '../library/run-work';
import type { CaptureWatch } from '../summarise/runner/local-runner';

const MOST_ATTEMPTS = 3;

/** A summary that AI is to write. */
type SummaryJob = Job & {
  /** Counts the attempts of all runs, so that a summary that crashes the program isn't tried forever. */
  attempts?: number;
  /** The results so far, from which the work can continue. */
  checkpoint?: Record<string, string>;
};

export type AiJobContext = LongWork & {
  checkpoint: { get: (key: string) => string | undefined; set: (key: string, text: string) => void };
};

type Outside = {
  file: string;
  /** Can be meetings as well. */
  recordings: { work: Work; storedRow: (id: string) => Promise<object | null> };
  captureWatch: CaptureWatch;
  /** Returns the recordings that only have a quick summary until AI writes a real one. */
  idsWithQuickSummary: () => Promise<string[]>;
  write: (recordingId: string, context: AiJobContext) => Promise<unknown>;
  /** Called in the end if `write` keeps failing. */
  fallBack: (recordingId: string) => Promise<unknown>;
  ended: (recordingId: string, error: unknown) => Promise<unknown>;
  silenceMs: number;
};

/** Has AI write one summary after another. None begins while something is being recorded. */
export function createSummaryJobs({ file, recordings, captureWatch, ...parts }: Outside) {
  const notes = createJobFile(file);
  /** Recordings whose transcript has changed since their last summary was begun. */
  const renewed = new Set<string>();
  const jobs = recordings.work.add<SummaryJob, object>('summary', {
    atOnce: 1,
    load: async () => [...notes.load(), ...(await parts.idsWithQuickSummary()).map((id) => ({ id, canWait: true }))],
    save: notes.save,
    drop: notes.drop,
    find: ({ id }) => recordings.storedRow(id),
    run,
    news: { summary_pending: true },
    ended: ({ id }, error) => parts.ended(id, error),
  });

  async function run(job: SummaryJob, hold: Hold<object>): Promise<unknown> {
    await captureWatch.whenNoCapture();
    await hold.current();
    renewed.delete(job.id);
    const { attempts = 0 } = job;
    if (attempts >= MOST_ATTEMPTS) return parts.fallBack(job.id);
    job.attempts = attempts + 1;
    hold.note();
    try {
      await attempt(job, hold);
      if (!renewed.has(job.id)) return;
      Object.assign(job, { attempts: 0, checkpoint: undefined });
    } catch (error) {
      const isCutOff = codeOf(error) === 'ACCOUNT_CHANGED' || !(await hold.current().catch(() => null));
      if (isCutOff) {
        job.attempts = attempts;
        hold.note();
        throw error;
      }
      console.warn('tavlo: a summary could not be written', job.id, error);
    }
    return run(job, hold);
  }

  function attempt(job: SummaryJob, { signal, note }: Hold<object>) {
    const { silenceMs } = parts;
    const limits = { silenceMs, message: 'The summary took too long.', isRecording: captureWatch.isCapturing, signal };
    return withSilenceLimit(limits, (longWork) => {
      const checkpoint = {
        get: (key: string) => job.checkpoint?.[key],
        set(key: string, text: string) {
          longWork.resetTimeLimit();
          job.checkpoint = { ...job.checkpoint, [key]: text };
          note();
        },
      };
      return parts.write(job.id, { ...longWork, checkpoint });
    });
  }

  return {
    summariseRecording(id: string) {
      renewed.add(id);
      void jobs.start({ id });
    },
  };
}

/** Reads and writes the file with the jobs, in the format of earlier versions. */
function createJobFile(file: string) {
  const jobs = new Map(storedJobs(file).map((job) => [job.id, job]));
  function write() {
    const stored = [...jobs.values()].map(({ id, accountId, attempts = 0, checkpoint }) => {
      const about = { id, kind: 'summary', recordingId: id, payload: { accountId }, createdAt: Date.now() };
      return { ...about, status: 'pending', attempts, lastError: null, checkpoint };
    });
    writeStateFileSync(file, JSON.stringify({ version: 1, jobs: stored }, null, 2));
  }
  return {
    load: () => [...jobs.values()],
    save(job: SummaryJob) {
      jobs.set(job.id, job);
      write();
    },
    drop(id: string) {
      if (jobs.delete(id)) write();
    },
  };
}

/** Returns the jobs that are still to be done. Anything else in the file is ignored. */
function storedJobs(file: string): NotedJob<SummaryJob>[] {
  const found = readJsonRecord(file)?.jobs;
  return (Array.isArray(found) ? found : []).flatMap((job) => {
    const { kind, recordingId: id, status, payload, attempts, checkpoint } = job ?? {};
    if (kind !== 'summary' || !stringOrEmpty(id) || !['pending', 'running'].includes(status)) return [];
    const accountId = payload?.accountId;
    return { id, attempts: numberOr0(attempts), checkpoint, ...(typeof accountId === 'string' && { accountId }) };
  });
}
