/**
 * Runs in the process of a model. Answers the program's requests, and leaves the computer's resources to more important
 * work.
 */

import { constants, setPriority } from 'node:os';
import { endFirstWhenMemoryIsFull } from '../../platform/memory-full';
import type { FromModel, Question, QuestionTable, ToModel } from './model-messages';

type Answers<Questions extends QuestionTable> = {
  [Name in keyof Questions]: (given: Questions[Name][0], id: number) => Promise<Questions[Name][1]>;
};

export const sendToParent = (message: FromModel) => process.send?.(message);

export function answerParent<Questions extends QuestionTable>(
  processTitle: string,
  answers: Answers<Questions>,
  abort: (id: number) => void = () => {},
): void {
  async function answer({ id, ask, given }: Question<Questions>) {
    try {
      sendToParent({ id, answer: await answers[ask](given, id) });
    } catch (error) {
      sendToParent({ id, error: error instanceof Error ? error.message : String(error) });
    }
  }

  process.title = processTitle;
  endFirstWhenMemoryIsFull();
  // Recording and playback are more important.
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
  process.on('message', (message: ToModel<Questions>) => {
    if ('abort' in message) abort(message.abort);
    else void answer(message);
  });
  // The process can be killed, because it has nothing to save. Shutting the library down would take a while.
  process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
}
