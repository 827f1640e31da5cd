import { statSync } from 'node:fs';
import { dirname } from 'node:path';
import { isProfilingLive } from '../core/live-profiling';
import { startProgram } from '../core/run-program';
import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { Whisper } from '../speech/tools/whisper';
import type { StreamTiming } from './stream-timing';

const NAME = 'Tavlo-Transcribe-Stream';
export const STREAM_DISCONNECTED = `${NAME} disconnected`;

const PIPE_IS_GONE = ['EPIPE', 'ECONNRESET', 'ERR_STREAM_DESTROYED'];

/** Two minutes of audio. A transcriber that is further behind than this has stopped reading. */
const MOST_WAITING_BYTES = 120 * 32_000;

/** A line of the transcriber's output: that it is ready, what it hears, or what is wrong. */
export type TranscriberLine = { type?: string; text?: string; offsetMs?: number; message?: string };

export type StreamTranscriber = {
  /** Returns whether the transcriber accepted the audio. */
  writePcm: (audio: Uint8Array) => boolean;
  stop: () => void;
};

export type StreamTranscriberOptions = {
  timing: Pick<StreamTiming, 'stepMs' | 'windowMs' | 'keepMs'>;
  budget: Pick<RuntimeBudget, 'threads' | 'noGpu'>;
  modelPath: string;
  onLine: (line: TranscriberLine) => void;
  /** Called when the transcriber has ended, with the reason unless it exited normally. */
  onEnd: (problem?: string) => void;
};

const keepsContext = () => ['1', 'true'].includes(process.env.TAVLO_STREAM_KEEP_CONTEXT?.trim().toLowerCase() ?? '');

/**
 * Starts the program that keeps a speech model loaded, reads audio and writes what it hears. Null when it is not there or
 * does not start.
 */
export function startStreamTranscriber(
  { timing, budget, modelPath, onLine, onEnd }: StreamTranscriberOptions,
  whisper: Pick<Whisper, 'streamPath' | 'modelPath' | 'agentFor'>,
): StreamTranscriber | null {
  const [tool, model] = [whisper.streamPath(), modelPath.trim() || whisper.modelPath()];
  if (!tool || !model) return null;
  const { program, environment } = whisper.agentFor(tool, budget);
  if (!statSync(program, { throwIfNoEntry: false })?.isFile()) {
    console.warn(`tavlo: ${NAME} binary is missing or not a file`);
    return null;
  }
  if (isProfilingLive()) console.log('tavlo: stream spawn', model, budget.threads, timing);

  const values = [
    ...['-m', model],
    ...['-t', budget.threads],
    ...['--step', timing.stepMs],
    ...['--length', timing.windowMs],
    ...['--keep', timing.keepMs],
    ...['-l', 'en'],
    ...['-bs', 1],
  ];
  if (budget.noGpu) values.push('-ng');
  if (keepsContext()) values.push('-kc');
  let isOver = false;
  let unread = '';

  /** Reports only the first problem, because a broken pipe causes an error for every piece of audio on its way. */
  function end(problem?: string) {
    if (isOver) return;
    isOver = true;
    onEnd(problem);
  }

  function read(text: string) {
    const lines = (unread + text).split('\n');
    unread = lines.pop() ?? '';
    for (const line of lines) {
      const heard = parse(line);
      if (heard && !isOver) onLine(heard);
    }
  }

  const transcriber = startProgram(program, values.map(String), {
    environment,
    folder: dirname(program),
    expected: 'any',
    onInputError: (error: NodeJS.ErrnoException) =>
      end(PIPE_IS_GONE.includes(error.code ?? '') ? STREAM_DISCONNECTED : error.message),
    onOutput: (text, from) => {
      if (from === 'stdout') read(text);
      else if (text.trim()) console.warn('tavlo-transcribe-stream:', text.trim().split('\n')[0]);
    },
  });
  const { input } = transcriber;
  if (transcriber.pid === undefined || !input) {
    void transcriber.ended.then(({ startError }) => console.warn(`tavlo: ${NAME} spawn failed:`, startError));
    return null;
  }
  void transcriber.ended.then(({ status }) => end(status ? `${NAME} exited (${status})` : undefined));

  return {
    writePcm(audio) {
      if (isOver || !input.writable || input.writableLength > MOST_WAITING_BYTES) return false;
      input.write(audio);
      return true;
    },
    stop() {
      isOver = true;
      input.end();
      transcriber.end();
    },
  };
}

function parse(line: string): TranscriberLine | null {
  try {
    const heard: unknown = JSON.parse(line);
    if (typeof heard !== 'object' || heard === null) return null;
    if (isProfilingLive()) console.log('tavlo: stream raw', line.slice(0, 160));
    return heard;
  } catch {
    return null;
  }
}
