import { type SetStateAction, useEffect, useRef, useState } from 'react';

type Options = {
  /**
   * Shows each answer until a newer one arrives. For requests that take long and are repeated often: waiting for the
   * last answer would show none of them.
   */
  meanwhile?: boolean;
};

/**
 * Handles requests about one thing, whose answers may come late and in another order. An answer or a failure only
 * counts if nothing newer was requested or done since.
 */
export function createRequestTracker({ meanwhile = false }: Options = {}) {
  let newest = 0;
  let shown = 0;
  return {
    ask<Answer>(answer: Promise<Answer>, show: (answer: Answer) => void, fail: (reason: unknown) => void = () => {}) {
      newest += 1;
      const own = newest;
      return answer.then(
        (given) => {
          if (own < (meanwhile ? shown : newest)) return;
          shown = own;
          show(given);
        },
        (reason) => {
          if (own === newest) fail(reason);
        },
      );
    },
    /**
     * Ignores all answers that are still on their way. For something newer that they don't know of: an action of the
     * user, or news from the main process.
     */
    ignorePending() {
      newest += 1;
      shown = newest;
    },
  };
}

/**
 * Returns the main process's answer to a question, and `first` until it arrives. The question is asked when the page
 * appears, and again when a value in `about` changes.
 *
 * The other results are for pages where more happens. `set` shows what the user has done or what came as news, and
 * ignores older answers that are still on their way. `ask` repeats the question, and resolves when it was answered or
 * has failed. `failure` is the reason why the last question has no answer.
 */
export function useAnswer<Answer, First = Answer>(
  first: First,
  question: () => Promise<Answer>,
  about: readonly unknown[] = [],
  options?: Options,
) {
  type Shown = Answer | First;
  const [answer, setAnswer] = useState<Shown>(first);
  const [failure, setFailure] = useState<unknown>(null);
  const latest = useRef(question);
  latest.current = question;
  const [{ set, ask }] = useState(() => {
    const questions = createRequestTracker(options);
    const show = (next: SetStateAction<Shown>) => {
      setAnswer(next);
      setFailure(null);
    };
    return {
      set(next: SetStateAction<Shown>) {
        questions.ignorePending();
        show(next);
      },
      ask: () => questions.ask(latest.current(), show, setFailure),
    };
  });
  useEffect(() => void ask(), [ask, ...about]);
  return [answer, set, ask, failure] as const;
}
