import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { moduleFolder } from '../../core/folders';
import type { SpeakerTurn } from '../transcript-segment';
import type { createDiarize } from './diarize';

export type ToThread = { id: number; wav: string } | 'end';
export type FromThread = { id: number; turns: SpeakerTurn[] } | { id: number; error: string };

/** The module of the thread in the finished build. */
const THREAD_MODULE = join(moduleFolder, 'speech', 'voices', 'live-diarize-worker.js');
const ANSWER_LIMIT_MS = 120_000;

type Outside = {
  /** The options with which the thread creates its own speaker tools. */
  tools: Parameters<typeof createDiarize>[0];
  module?: string;
  limitMs?: number;
};

export type DiarizeThread = ReturnType<typeof createDiarizeThread>;

/** Separates speakers in a thread of its own. The thread starts with the first file, and runs until `end` is called. */
export function createDiarizeThread({ tools, module = THREAD_MODULE, limitMs = ANSWER_LIMIT_MS }: Outside) {
  let thread: Worker | null = null;
  let lastId = 0;
  /** Resolves the current request. There is only one at a time. */
  let settle: (turns: SpeakerTurn[]) => void = () => {};

  function end() {
    thread?.postMessage('end' satisfies ToThread);
    thread = null;
    settle([]);
  }

  function start(): Worker {
    const started = new Worker(module, { workerData: tools });
    // The thread must not keep the program from exiting.
    started.unref();
    const hasFailed = (reason: unknown) => {
      if (thread !== started) return;
      console.warn('tavlo: live diarize worker error', reason);
      end();
    };
    started.on('error', (error) => hasFailed(error.message));
    started.on('exit', (code) => hasFailed(`exit ${code}`));
    return started;
  }

  return {
    /** Returns who speaks when in a WAV file, or nothing if that can't be determined. Never rejects. */
    async diarizeWav(wav: string): Promise<SpeakerTurn[]> {
      const id = ++lastId;
      thread ??= start();
      const asked = thread;
      const answered = new Promise<SpeakerTurn[]>((resolve) => {
        settle = resolve;
      });
      const hear = (message: FromThread) => {
        if (message.id === id) settle('turns' in message ? message.turns : []);
      };
      asked.on('message', hear);
      // If a request takes too long, its thread is ended. The next file gets a new one.
      const limit = setTimeout(end, limitMs);
      asked.postMessage({ id, wav } satisfies ToThread);
      const turns = await answered;
      clearTimeout(limit);
      asked.off('message', hear);
      return turns;
    },
    /** Ends the thread. A running request resolves to no turns. */
    end,
  };
}
