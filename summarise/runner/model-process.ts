import { startProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';
import type { FromModel, Question, QuestionTable } from './model-messages';
import { MODEL_RUN_SLOW, type Patience, withinTimeLimit } from './model-runner';

/** The limit for all requests except for text that a model writes. */
const ANSWER_LIMIT_MS = 90_000;
/** How long a process may continue after a request was cancelled. It can't stop while it reads a long prompt. */
const REACTION_LIMIT_MS = 60_000;

type Waiting = {
  resolve: (answer: never) => void;
  reject: (error: Error) => void;
  onText?: (text: string) => void;
};

export type ModelProcess<Questions extends QuestionTable> = ReturnType<typeof startModelProcess<Questions>>;

/**
 * Starts the process of a model with the given module. When the process ends, all open requests fail. Every request has
 * a time limit, and its work is cancelled if nobody waits for it any more. A process that doesn't react to that is
 * killed, because the graphics driver or the disk may hang.
 */
export function startModelProcess<Questions extends QuestionTable>(module: string) {
  const waiting = new Map<number, Waiting>();
  let lastId = 0;
  let isWanted = true;
  let hasEnded = false;
  const program = startProgram(process.execPath, [module], {
    expected: 'any',
    onMessage: (message) => hear(message as FromModel),
  });

  function hear(message: FromModel) {
    const asked = waiting.get(message.id);
    if ('text' in message) return asked?.onText?.(message.text);
    waiting.delete(message.id);
    if ('error' in message) asked?.reject(new Error(message.error));
    else asked?.resolve(message.answer as never);
  }

  /** With the code `MODEL_TAKEN`, the program itself has ended the process, and the caller can ask again. */
  const gone = () =>
    userError(isWanted ? 'MODEL_ENDED' : 'MODEL_TAKEN', 'On-device AI stopped unexpectedly. Try again in a moment.');
  const ended = program.ended.then(({ stderr }) => {
    hasEnded = true;
    if (isWanted) console.warn('tavlo: the process of a model has ended', stderr.trim().slice(-400));
    for (const { reject } of waiting.values()) reject(gone());
    waiting.clear();
  });

  function end() {
    isWanted = false;
    program.end();
  }

  function stop(id: number) {
    if (!waiting.has(id)) return;
    program.send({ abort: id });
    setTimeout(() => {
      if (!waiting.has(id)) return;
      console.warn('tavlo: the process of a model did not react and was ended');
      end();
    }, REACTION_LIMIT_MS).unref();
  }

  return {
    ended,
    end,
    async ask<Name extends keyof Questions>(
      ask: Name,
      given: Questions[Name][0],
      { limitMs = ANSWER_LIMIT_MS, signal, onText }: Patience & { onText?: (text: string) => void } = {},
    ): Promise<Questions[Name][1]> {
      signal?.throwIfAborted();
      const id = ++lastId;
      const answer = new Promise<Questions[Name][1]>((resolve, reject) => {
        if (hasEnded) return reject(gone());
        waiting.set(id, { resolve, reject, onText });
        program.send({ id, ask, given } satisfies Question<Questions, Name>);
      });
      return withinTimeLimit(answer, { limitMs, signal }, MODEL_RUN_SLOW).finally(() => stop(id));
    },
  };
}
