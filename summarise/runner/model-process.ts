import { startProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';
import type { FromModel, Question, QuestionTable } from './model-messages';

type Waiting = {
  resolve: (answer: never) => void;
  reject: (error: Error) => void;
  onText?: (text: string) => void;
};

export type ModelProcess<Questions extends QuestionTable> = ReturnType<typeof startModelProcess<Questions>>;

/**
 * Starts the process that a model runs in, with the module that answers there. Whatever it has not answered when it
 * ends, fails.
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

  const gone = () => userError('MODEL_ENDED', 'On-device AI stopped unexpectedly. Try again in a moment.');
  const ended = program.ended.then(({ stderr }) => {
    hasEnded = true;
    if (isWanted) console.warn('tavlo: the process of a model has ended', stderr.trim().slice(-400));
    for (const { reject } of waiting.values()) reject(gone());
    waiting.clear();
  });

  return {
    ended,
    end() {
      isWanted = false;
      program.end();
    },
    ask<Name extends keyof Questions>(ask: Name, given: Questions[Name][0], onText?: (text: string) => void) {
      const id = ++lastId;
      const answer = new Promise<Questions[Name][1]>((resolve, reject) => {
        if (hasEnded) return reject(gone());
        waiting.set(id, { resolve, reject, onText });
        program.send({ id, ask, given } satisfies Question<Questions, Name>);
      });
      return { answer, abort: () => program.send({ abort: id }) };
    },
  };
}
