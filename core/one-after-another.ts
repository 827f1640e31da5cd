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
