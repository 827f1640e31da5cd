/**
 * Gives work its turn in the order in which it comes: each piece begins when the one before has ended, well or not.
 * Whoever adds a piece gets its result.
 */
export function oneAfterAnother() {
  let last: Promise<unknown> = Promise.resolve();
  return function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
}

/**
 * For an answer that takes long and that many ask for. Whoever asks while one is being made shares the next one with all
 * who ask until it begins: nobody's answer is older than their question.
 */
export function answerTogether<Answer>(make: () => Promise<Answer>): () => Promise<Answer> {
  const inTurn = oneAfterAnother();
  let next: Promise<Answer> | null = null;
  return () => {
    next ??= inTurn(() => {
      next = null;
      return make();
    });
    return next;
  };
}

/**
 * Turns for many records, each with its own queue: an edit builds on what the one before has stored. The main process
 * and every window have their own turns.
 */
export function createTurns() {
  const turns = new Map<string, Promise<unknown>>();
  return function inTurn<Result>(record: string, work: () => Promise<Result>): Promise<Result> {
    const turn = (turns.get(record) ?? Promise.resolve()).then(work, work);
    turns.set(record, turn);
    const leave = () => {
      if (turns.get(record) === turn) turns.delete(record);
    };
    turn.then(leave, leave);
    return turn;
  };
}
