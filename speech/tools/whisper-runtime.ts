import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createPool } from '../../core/job-pool';
import { oneAfterAnother } from '../../core/one-after-another';
import { type ProgramResult, runProgram, type StartedProgram, startProgram } from '../../core/run-program';
import { toOwnProgram } from '../../platform/own-connection';
import { BYTES_PER_SAMPLE, pcmToWav, SAMPLE_RATE } from '../pcm';
import type { TranscriptSegment } from '../transcript-segment';
import { type HowLive, postInference } from './inference-request';
import { liveInferParallel, type RuntimeBudget } from './runtime-budget';
import type { Whisper } from './whisper';

const INFER_TIMEOUT_MS = 600_000;
const LIVE_INFER_TIMEOUT_MS = 120_000;
const READY_POLL_MS = 200;
const READY_ANSWER_MS = 1500;
/** How long no start is tried after the first, second … failure in a row. */
const START_FAIL_BACKOFF_MS = [2000, 5000, 15_000, 60_000];
const WARM_PCM_MS = 320;

type Server = {
  program: StartedProgram;
  port: number;
  /** Only we know it: no page in the user's browser, and no other program that took the port, can pass for either side. */
  path: string;
  model: string;
  /** How it ended, once it has. */
  result?: ProgramResult;
  isWarm?: boolean;
};

type InferenceOptions = {
  live?: HowLive;
  signal?: AbortSignal;
  /** Hears how far a whole file is. */
  onPercent?: (percent: number) => void;
};

type Outside = {
  whisper: Pick<Whisper, 'serverPath' | 'modelPath' | 'budget' | 'agentFor' | 'spawnEnv'>;
  readyLimitMs?: number;
  idleMs?: number;
};

export type WhisperRuntime = ReturnType<typeof createWhisperRuntime>;

/**
 * Keeps one speech server with the selected model in memory, because loading the model takes longer than recognising a
 * sentence. Whoever needs the model takes turns here, the command-line transcriber included.
 */
export function createWhisperRuntime({ whisper, readyLimitMs = 90_000, idleMs = 20_000 }: Outside) {
  const inTurn = oneAfterAnother();
  const liveSlots = createPool(2);
  let server: Server | null = null;
  let starting: Promise<boolean> | null = null;
  /** Somebody stops the server before it is ready: no failure, and no reason to try again. */
  let startIsUnwanted = false;
  let stopping: Promise<unknown> | null = null;
  /** Set while the command-line transcriber has the memory for itself. */
  let barrier: Promise<unknown> | null = null;
  let failure = { key: '', count: 0, until: 0 };
  let holds = 0;
  /** The server says how far it is without saying with what: only one whole file is in work at a time. */
  let onPercent: InferenceOptions['onPercent'];
  let idleTimer: NodeJS.Timeout | undefined;

  // --- Starting and stopping ---

  /** Whether the server runs with the selected model, after a start if need be. Never rejects. */
  async function ensureStarted(): Promise<boolean> {
    // Nobody may need it in the end: then it goes like any other that is idle.
    hold();
    try {
      // Whoever waited for one may find the next of them.
      const inTheWay = () => stopping ?? barrier ?? (startIsUnwanted ? starting : null);
      while (inTheWay()) await inTheWay();
      const model = whisper.modelPath();
      if (model && running() && server?.model === model) return true;
      // Looks into many folders, which live captions would do several times a second.
      const tool = whisper.serverPath();
      if (!tool || !model) return false;
      starting ??= start(tool, model).finally(() => {
        starting = null;
      });
      return await starting;
    } finally {
      release();
    }
  }

  const running = () => server !== null && !starting;

  async function start(tool: string, model: string): Promise<boolean> {
    const key = `${model}\0${tool}`;
    if (failure.key === key && performance.now() < failure.until) return false;
    startIsUnwanted = false;
    let problem: unknown;
    const budget = whisper.budget();
    for (const flags of await serverFlags(tool, budget)) {
      try {
        await boot(tool, model, flags, budget);
        failure = { key: '', count: 0, until: 0 };
        return true;
      } catch (error) {
        await endServer();
        if (startIsUnwanted) return false;
        problem = error;
      }
    }
    const count = failure.key === key ? failure.count + 1 : 1;
    failure = { key, count, until: performance.now() + (START_FAIL_BACKOFF_MS[count - 1] ?? 60_000) };
    console.warn('tavlo: Tavlo-Transcribe did not start:', problem instanceof Error ? problem.message : problem);
    return false;
  }

  async function boot(tool: string, model: string, flags: string[], budget: RuntimeBudget): Promise<void> {
    await endServer();
    const port = await freePort();
    const path = `/${randomUUID()}`;
    const { program, environment } = whisper.agentFor(tool, budget);
    const values = ['-m', model, '-l', 'en', '--host', '127.0.0.1', '--port', String(port), '--request-path', path];
    const options = {
      environment,
      folder: dirname(program),
      expected: 'any' as const,
      onOutput: (text: string) => {
        const percent = onPercent && /progress\s*=\s*(\d+)%/.exec(text)?.[1];
        if (percent) onPercent?.(Number(percent));
      },
    };
    if (startIsUnwanted) throw new Error('Tavlo-Transcribe was stopped');
    const mine: Server = { program: startProgram(program, [...values, ...flags], options), port, path, model };
    server = mine;
    void mine.program.ended.then((result) => {
      mine.result = result;
      if (server === mine) server = null;
    });
    for (const end = performance.now() + readyLimitMs; performance.now() < end; await wait(READY_POLL_MS)) {
      if (mine.result) throw new Error(`Tavlo-Transcribe exited while starting${endText(mine.result)}`);
      // Another program of this user's may have taken the port meanwhile.
      if ((await isReady(mine)) && server === mine) return;
    }
    throw new Error('Tavlo-Transcribe did not become ready');
  }

  /** Settles once the process is gone: the next one must not load its model beside it. */
  async function endServer(): Promise<void> {
    clearTimeout(idleTimer);
    if (server) {
      const { program } = server;
      server = null;
      // It has nothing to save.
      program.end();
      stopping = program.ended.then(() => {
        stopping = null;
      });
    }
    await stopping;
  }

  function stop(): Promise<void> {
    startIsUnwanted = true;
    return endServer();
  }

  /** On a machine short of memory the server goes when nobody has needed it for a while. */
  function scheduleIdle() {
    clearTimeout(idleTimer);
    if (holds > 0 || !server) return;
    const { noGpu, idleStop } = whisper.budget();
    if (noGpu || idleStop) idleTimer = setTimeout(endServer, idleMs).unref();
  }

  function hold() {
    holds += 1;
    clearTimeout(idleTimer);
  }

  function release() {
    holds = Math.max(0, holds - 1);
    scheduleIdle();
  }

  // --- Recognising ---

  /** Null when no server can be had. */
  async function infer(audio: string | Uint8Array, limitMs: number, options: InferenceOptions) {
    const { signal } = options;
    signal?.throwIfAborted();
    hold();
    try {
      const isUp = await ensureStarted();
      signal?.throwIfAborted();
      return isUp && server ? await ask(server, audio, limitMs, options) : null;
    } finally {
      release();
    }
  }

  async function ask(
    { port, path }: Server,
    audio: string | Uint8Array,
    silenceLimitMs: number,
    { live = false, signal }: InferenceOptions,
  ) {
    try {
      return await postInference({ port, path: `${path}/inference`, audio, live, silenceLimitMs, signal });
    } catch (error) {
      // Whoever comes next must not wait for an answer that nobody wants, or that never comes.
      if (signal?.aborted || isStall(error)) await endServer();
      signal?.throwIfAborted();
      throw error;
    }
  }

  function takeTurn<Result>(live: HowLive, work: () => Promise<Result>): Promise<Result> {
    return live && liveInferParallel(whisper.budget().noGpu) > 1 ? liveSlots.enqueue(work) : inTurn(work);
  }

  /** The segments of a WAV file; null when there is no such file or no server can be had. */
  async function inferWav(path: string, options: InferenceOptions = {}): Promise<TranscriptSegment[] | null> {
    return takeTurn(options.live ?? false, async () => {
      const size = statSync(path, { throwIfNoEntry: false })?.size;
      if (size === undefined) return null;
      onPercent = options.onPercent;
      return infer(path, Math.max(INFER_TIMEOUT_MS, 2 * audioMs(size)), options).finally(() => {
        onPercent = undefined;
      });
    });
  }

  /** The segments of 16 kHz audio; none when no server can be had. */
  async function inferPcm(
    pcm: Uint8Array,
    { live = true, signal }: InferenceOptions = {},
  ): Promise<TranscriptSegment[]> {
    const segments = await takeTurn(live, () => infer(pcmToWav(pcm), LIVE_INFER_TIMEOUT_MS, { live, signal }));
    return segments ?? [];
  }

  /** The first recognition with a newly loaded model is slow, which the first real caption should not feel. */
  async function warmLiveInference(): Promise<boolean> {
    if (!(await ensureStarted()) || !server) return false;
    const warming = server;
    if (warming.isWarm) return true;
    const samples = Int16Array.from({ length: (WARM_PCM_MS * SAMPLE_RATE) / 1000 }, (_, i) => ((i * 13) % 31) - 15);
    try {
      await inferPcm(new Uint8Array(samples.buffer));
      warming.isWarm = true;
      return true;
    } catch (error) {
      console.warn('tavlo: live warm inference skipped:', error instanceof Error ? error.message : error);
      return false;
    }
  }

  /** Runs the work, such as the command-line transcriber with a model of its own, while no server is in memory. */
  function runCliExclusive<Result>(work: () => Promise<Result>): Promise<Result> {
    return inTurn(async () => {
      let open = () => {};
      barrier = new Promise<void>((resolve) => {
        open = resolve;
      });
      try {
        await starting;
        await endServer();
        return await work();
      } finally {
        barrier = null;
        open();
      }
    });
  }

  return {
    ensureStarted,
    running,
    stop,
    hold,
    release,
    inferWav,
    inferPcm,
    warmLiveInference,
    runCliExclusive,
    /** Running the command-line transcriber for each short stretch would take for ever. */
    perSliceCliBlocked: () => failure.count > 0 && (performance.now() < failure.until || !running()),
    /** One more start, as soon as it is allowed; whether it succeeded. */
    async waitForStartRetry(): Promise<boolean> {
      await wait(Math.max(0, failure.until - performance.now()));
      return ensureStarted();
    },
  };

  /** What the server may use of the machine. Some release refuses each of them, so a shorter list follows. */
  async function serverFlags(tool: string, { threads, processors, noGpu }: RuntimeBudget): Promise<string[][]> {
    const cpuOnly = noGpu ? ['-ng'] : [];
    const knows = await flagsOf(tool);
    const shared = [
      ...['-t', String(threads)],
      // Without it older releases keep what they have heard as context, and hang on a long meeting.
      ...(knows('-nc|--no-context') ? ['-nc'] : []),
      ...(knows('-pp') ? ['-pp'] : []),
    ];
    return [
      [...cpuOnly, '-p', String(processors), ...shared],
      [...cpuOnly, ...shared],
    ];
  }

  async function flagsOf(tool: string): Promise<(flag: string) => boolean> {
    const { stdout, stderr } = await runProgram(tool, ['--help'], {
      limitMs: 8000,
      environment: whisper.spawnEnv(),
      // It loads libraries that it finds where it runs.
      folder: dirname(tool),
      expected: 'any',
    });
    return (flag) => new RegExp(String.raw`(^|[\s,])(${flag})\b`).test(stdout + stderr);
  }
}

function isReady({ port, path }: Server): Promise<boolean> {
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(READY_ANSWER_MS);
    const asking = request({ ...toOwnProgram(port), path: `${path}/`, signal }, (answer) => {
      answer.resume();
      resolve(answer.statusCode === 200);
    });
    asking.on('error', () => resolve(false)).end();
  });
}

function endText({ status, stderr, startError }: ProgramResult): string {
  if (startError) return `: ${startError.message}`;
  const said = stderr.trim().slice(-400);
  return `${status === null ? '' : ` (code ${status})`}${said ? ` stderr: ${said}` : ''}`;
}

const isStall = (error: unknown) =>
  /timed out|ECONNRESET|ECONNREFUSED|socket hang up|EPIPE/i.test(error instanceof Error ? error.message : '');

const audioMs = (wavBytes: number) => (wavBytes / BYTES_PER_SAMPLE / SAMPLE_RATE) * 1000;

/** The server cannot tell which port it got, so it is told one. */
async function freePort(): Promise<number> {
  const probe = createServer();
  await new Promise<void>((resolve, reject) => {
    probe.once('error', reject);
    probe.listen(0, '127.0.0.1', resolve);
  });
  const { port } = probe.address() as AddressInfo;
  await new Promise((closed) => probe.close(closed));
  return port;
}
