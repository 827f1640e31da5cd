import { availableParallelism, freemem, totalmem } from 'node:os';
import * as litePipeline from '../../core/lite-pipeline';

const GB = 1024 ** 3;

export type Machine = { totalBytes: number; cpuCount: number; freeBytes?: number };

type System = { platform?: string; environment?: Record<string, string | undefined> };

/** How much of this machine the speech tools may use. */
export type RuntimeBudget = {
  threads: number;
  /** Into how many parts the speech server splits a recording, to process them at the same time. */
  processors: number;
  noGpu: boolean;
  /** Whether the speech server is stopped after a while without work, to free its memory. */
  idleStop: boolean;
  diarizeEnabled: boolean;
  /** How many parts of live audio may wait in memory for their final text. */
  maxPendingFinals: number;
  /** How much of the newest live audio stays in memory. */
  livePcmRetentionMs: number;
  pressure: 'ok' | 'low_total' | 'low_free';
  /** Why the budget is as it is, for the trace of a live transcription. */
  reasons: string[];
  budgetOverrides?: string[];
};

/** Returns the resources of this machine, with the memory that is free at the moment. */
export const thisMachine = (): Required<Machine> => ({
  totalBytes: totalmem(),
  freeBytes: freemem(),
  cpuCount: availableParallelism(),
});

/** How many processor cores a machine needs to transcribe a recording while it makes the next one. */
const CORES_FOR_BOTH = 4;
const LITTLE_FREE_BYTES = 1.25 * GB;

/** Whether this machine can transcribe a recording now while it makes the next one. */
export const hasRoomBesideCapture = ({ cpuCount, freeBytes }: Machine = thisMachine()): boolean =>
  cpuCount >= CORES_FOR_BOTH && (!freeBytes || freeBytes >= LITTLE_FREE_BYTES);

const isOn = (value?: string) => value === '1' || value === 'true';

export function runtimeBudget(
  { totalBytes, freeBytes, cpuCount }: Machine,
  { platform = process.platform, environment = process.env }: System = {},
): RuntimeBudget {
  const reasons: string[] = [];
  if (freeBytes === 0) reasons.push('freemem_zero_unreliable');
  let pressure: RuntimeBudget['pressure'] = 'ok';
  // A system that can't determine its memory reports 0.
  if (totalBytes > 0 && totalBytes <= 8 * GB) {
    pressure = 'low_total';
    reasons.push('total_ram_le_8gb');
  } else if (freeBytes !== undefined && freeBytes < LITTLE_FREE_BYTES) {
    pressure = 'low_free';
    reasons.push('free_ram_lt_1_25gb');
  }

  const spareCpus = Math.max(1, cpuCount - 1);
  const easy: RuntimeBudget = {
    threads: Math.min(4, spareCpus),
    processors: 1,
    noGpu: false,
    idleStop: false,
    diarizeEnabled: true,
    maxPendingFinals: 4,
    livePcmRetentionMs: 60_000,
    pressure: 'ok',
    reasons,
  };
  if (pressure === 'ok') return easy;

  const gpuAllowed = !isOn(environment.TAVLO_WHISPER_FORCE_NO_GPU);
  // macOS only counts memory as free that nothing has used yet, which is almost none on a healthy machine.
  if (platform === 'darwin' && pressure === 'low_free' && totalBytes > 10 * GB && gpuAllowed) {
    return { ...easy, reasons: [...reasons, 'darwin_low_free_gpu_ok'] };
  }
  const tight: RuntimeBudget = { ...easy, idleStop: true, maxPendingFinals: 2, livePcmRetentionMs: 30_000, pressure };
  const lite = litePipeline.enabled(environment);
  if (lite && gpuAllowed) return { ...tight, reasons: [...reasons, 'lite_low_ram_gpu_ok'] };
  return { ...tight, threads: Math.min(2, spareCpus), noGpu: true, diarizeEnabled: lite };
}

/**
 * Returns the budget for a speech tool that starts now. The environment can change its numbers, within the limits of
 * the machine.
 */
export function threadBudget(machine: Machine, system: System = {}): RuntimeBudget {
  const { environment = process.env } = system;
  const budget = runtimeBudget(machine, system);
  const cpus = Math.max(1, machine.cpuCount);
  const budgetOverrides: string[] = [];
  const override = (field: 'threads' | 'processors', variable: string, most: number) => {
    const wanted = Number(environment[variable]?.trim() || Number.NaN);
    if (!Number.isFinite(wanted)) return;
    budget[field] = Math.min(most, Math.max(1, Math.floor(wanted)));
    budgetOverrides.push(`${field}=${budget[field]}`);
  };
  override('threads', 'TAVLO_WHISPER_THREADS', cpus);
  override('processors', 'TAVLO_WHISPER_PROCESSORS', Math.min(4, cpus));
  if (budget.noGpu) {
    // More threads would only block each other and slow down live captions.
    budget.threads = Math.min(budget.threads, Math.max(1, Math.min(2, cpus - 1)));
    budget.processors = 1;
    if (budgetOverrides.length) budgetOverrides.push(`noGpu_cap=${budget.threads}t/${budget.processors}p`);
  }
  return budgetOverrides.length ? { ...budget, budgetOverrides } : budget;
}

/**
 * How often a thread checks whether the others are done before it sleeps. By default, it checks 300,000 times at full
 * speed. During a call, which needs the processor as well, the tools would spend most of their time waiting like that.
 */
const LOOKS_BEFORE_SLEEP = '3000';

/** Returns the environment that limits the threads. Each library in the speech tools reads a different variable. */
export function threadEnv({ threads }: Pick<RuntimeBudget, 'threads'>): Record<string, string> {
  const variables = 'OMP_NUM_THREADS OPENBLAS_NUM_THREADS MKL_NUM_THREADS VECLIB_MAXIMUM_THREADS GGML_N_THREADS';
  const counts = variables.split(' ').map((name) => [name, String(threads)]);
  return { ...Object.fromEntries(counts), GOMP_SPINCOUNT: LOOKS_BEFORE_SLEEP };
}

/**
 * Returns how many parts of live audio may be transcribed at the same time: one, unless the environment asks for two.
 */
export function liveInferParallel(noGpu: boolean, environment: System['environment'] = process.env): 1 | 2 {
  const wantsTwo = Number(environment.TAVLO_LIVE_INFER_PARALLEL?.trim()) >= 2;
  return wantsTwo && (!noGpu || isOn(environment.TAVLO_LIVE_INFER_PARALLEL_FORCE)) ? 2 : 1;
}
