/**
 * Runs work in the order in which it comes: each piece starts when the one before has ended, even if that failed. The
 * caller gets the result of its own piece.
 */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(work);
    last = result.catch(() => {});
    return result;
  };
}

/**
 * Shares an answer that takes long among several callers. While one answer is being made, all new callers wait for the
 * next one together, so nobody gets an answer that was begun before they asked.
 */
export function coalesceCalls<Answer>(make: () => Promise<Answer>): () => Promise<Answer> {
  const inTurn = createSerialQueue();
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
 * Runs work on the same record one after another, because each edit builds on what the one before has stored. The main
 * process and every window have their own queues.
 */
export function createRecordQueues() {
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
