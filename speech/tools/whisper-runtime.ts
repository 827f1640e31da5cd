import { randomUUID } from 'node:crypto';
import { statSync } from 'node:fs';
import { request } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { dirname } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createPool } from '../../core/job-pool';
import { type ProgramResult, runProgram, type StartedProgram, startProgram } from '../../core/run-program';
import { createSerialQueue } from '../../core/serial-queue';
import { sameUserRequestOptions } from '../../platform/own-connection';
import { BYTES_PER_SAMPLE, pcmToWav, SAMPLE_RATE } from '../pcm';
import type { TranscriptSegment } from '../transcript-segment';
import { type HowLive, postInference } from './inference-request';
import { liveInferParallel, type RuntimeBudget } from './runtime-budget';
import type { Whisper } from './whisper';

const INFER_TIMEOUT_MS = 600_000;
const LIVE_INFER_TIMEOUT_MS = 120_000;
const READY_POLL_MS = 200;
const READY_ANSWER_MS = 1500;
/** How long to wait before another start, after the first, second … failure in a row. */
const START_FAIL_BACKOFF_MS = [2000, 5000, 15_000, 60_000];
const WARM_PCM_MS = 320;

type Server = {
  program: StartedProgram;
  port: number;
  /**
   * A random path, which pages in the user's browser can't guess, so they can't send requests to the server. A program
   * that has taken the port by chance doesn't know it either, and isn't mistaken for the server.
   */
  path: string;
  /** Other users of the computer can read the path. Our own build of the server also asks for this key. */
  key: string;
  model: string;
  /** How the process ended. Undefined while it runs. */
  result?: ProgramResult;
  isWarm?: boolean;
};

type InferenceOptions = {
  live?: HowLive;
  signal?: AbortSignal;
  /** Called with the progress of a whole file. */
  onPercent?: (percent: number) => void;
};

type Outside = {
  whisper: Pick<Whisper, 'serverPath' | 'modelPath' | 'budget' | 'agentFor' | 'spawnEnv'>;
  readyLimitMs?: number;
  idleMs?: number;
};

export type WhisperRuntime = ReturnType<typeof createWhisperRuntime>;

/**
 * Keeps one speech server with the selected model in memory, because loading the model takes longer than transcribing a
 * sentence. All work with the model waits for its turn here, also that of the command-line transcriber, except for
 * transcripts that are made beside a capture.
 */
export function createWhisperRuntime({ whisper, readyLimitMs = 90_000, idleMs = 20_000 }: Outside) {
  const inTurn = createSerialQueue();
  const liveSlots = createPool(2);
  let server: Server | null = null;
  let starting: Promise<boolean> | null = null;
  /** Set when the server is stopped before it is ready. That is no failure, and there is no second attempt. */
  let startIsUnwanted = false;
  let stopping: Promise<unknown> | null = null;
  /** Set while the command-line transcriber runs, which needs the memory for itself. */
  let barrier: Promise<unknown> | null = null;
  let failure = { key: '', count: 0, until: 0 };
  let holds = 0;
  /** The server reports progress without naming the file, so only one whole file is processed at a time. */
  let onPercent: InferenceOptions['onPercent'];
  let idleTimer: NodeJS.Timeout | undefined;

  // --- Starting and stopping ---

  /** Starts the server with the selected model if it isn't running yet. Resolves to whether it runs. Never rejects. */
  async function ensureStarted(): Promise<boolean> {
    // The release at the end starts the idle timer, so the server is also stopped if nobody uses it after all.
    hold();
    try {
      // When one of these has ended, the next one may already have begun.
      const inTheWay = () => stopping ?? barrier ?? (startIsUnwanted ? starting : null);
      while (inTheWay()) await inTheWay();
      const model = whisper.modelPath();
      if (model && running() && server?.model === model) return true;
      // Searches many folders, so it comes after the check above: live captions get here several times a second.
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
    const [path, key] = [`/${randomUUID()}`, randomUUID()];
    const { program, environment } = whisper.agentFor(tool, budget);
    const values = ['-m', model, '-l', 'en', '--host', '127.0.0.1', '--port', String(port), '--request-path', path];
    const options = {
      environment: { ...environment, TAVLO_SERVER_KEY: key },
      folder: dirname(program),
      expected: 'any' as const,
      onOutput: (text: string) => {
        const percent = onPercent && /progress\s*=\s*(\d+)%/.exec(text)?.[1];
        if (percent) onPercent?.(Number(percent));
      },
    };
    if (startIsUnwanted) throw new Error('Tavlo-Transcribe was stopped');
    const mine: Server = { program: startProgram(program, [...values, ...flags], options), port, path, key, model };
    server = mine;
    void mine.program.ended.then((result) => {
      mine.result = result;
      if (server === mine) server = null;
    });
    for (const end = performance.now() + readyLimitMs; performance.now() < end; await wait(READY_POLL_MS)) {
      if (mine.result) throw new Error(`Tavlo-Transcribe exited while starting${endText(mine.result)}`);
      // Another program of the same user may have taken the port and answered. In that case, our server has ended.
      if ((await isReady(mine)) && server === mine) return;
    }
    throw new Error('Tavlo-Transcribe did not become ready');
  }

  /** Ends the server and waits for its process, so that the next one doesn't load its model at the same time. */
  async function endServer(): Promise<void> {
    clearTimeout(idleTimer);
    if (server) {
      const { program } = server;
      server = null;
      // The server can be killed, because it has nothing to save.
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

  /** If the machine has little memory, stops the server after a while without work. */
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

  /** Returns null if no server can be started. */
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
    { port, path, key }: Server,
    audio: string | Uint8Array,
    silenceLimitMs: number,
    { live = false, signal }: InferenceOptions,
  ) {
    try {
      return await postInference({ port, path: `${path}/inference`, key, audio, live, silenceLimitMs, signal });
    } catch (error) {
      // End a server that is busy with a cancelled request or hangs, so that the next request doesn't wait for it.
      if (signal?.aborted || isStall(error)) await endServer();
      signal?.throwIfAborted();
      throw error;
    }
  }

  function takeTurn<Result>(live: HowLive, work: () => Promise<Result>): Promise<Result> {
    return live && liveInferParallel(whisper.budget().noGpu) > 1 ? liveSlots.enqueue(work) : inTurn(work);
  }

  /** Returns the segments of a WAV file. Null if the file doesn't exist or no server can be started. */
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

  /** Returns the segments of 16 kHz audio. Empty if no server can be started. */
  async function inferPcm(
    pcm: Uint8Array,
    { live = true, signal }: InferenceOptions = {},
  ): Promise<TranscriptSegment[]> {
    const segments = await takeTurn(live, () => infer(pcmToWav(pcm), LIVE_INFER_TIMEOUT_MS, { live, signal }));
    return segments ?? [];
  }

  /**
   * Transcribes a moment of noise. The first request to a newly loaded model is slow, and shouldn't delay a real
   * caption.
   */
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

  /** Runs the work while no server is in memory. Meant for the command-line transcriber, which loads its own model. */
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
    /**
     * Whether the server fails to start. Callers must not use the command line for each short part instead, because
     * that would take far too long.
     */
    perSliceCliBlocked: () => failure.count > 0 && (performance.now() < failure.until || !running()),
    /** Tries another start as soon as that is allowed. Resolves to whether the server runs. */
    async waitForStartRetry(): Promise<boolean> {
      // Timers can fire slightly early, and the start would be refused then.
      while (performance.now() < failure.until) await wait(failure.until - performance.now());
      return ensureStarted();
    },
  };

  /**
   * Returns the arguments that limit how much of the machine the server uses. Some releases refuse one of them, so
   * there is a shorter list as a fallback.
   */
  async function serverFlags(tool: string, { threads, processors, noGpu }: RuntimeBudget): Promise<string[][]> {
    const cpuOnly = noGpu ? ['-ng'] : [];
    const knows = await flagsOf(tool);
    const shared = [
      ...['-t', String(threads)],
      // Without this, older releases keep earlier text as context, and hang during a long meeting.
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
      // The tool may load its libraries from the current folder.
      folder: dirname(tool),
      expected: 'any',
    });
    return (flag) => new RegExp(String.raw`(^|[\s,])(${flag})\b`).test(stdout + stderr);
  }
}

function isReady({ port, path, key }: Server): Promise<boolean> {
  return new Promise((resolve) => {
    const signal = AbortSignal.timeout(READY_ANSWER_MS);
    const target = { ...sameUserRequestOptions(port), path: `${path}/`, headers: { Authorization: key } };
    const asking = request({ ...target, signal }, (answer) => {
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

/** Finds a free port. The server can't choose one itself, because it couldn't report which one it got. */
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
