/** Runs tasks in the order in which they come, only so many at once. */
export function createPool(limit: unknown = 2) {
  const most = Math.max(1, Number(limit) || 2);
  const waiting: (() => Promise<void>)[] = [];
  let running = 0;

  async function start(task: () => Promise<void>) {
    running += 1;
    await task();
    running -= 1;
    startNext();
  }

  function startNext() {
    while (running < most) {
      const task = waiting.shift();
      if (!task) return;
      void start(task);
    }
  }

  return {
    enqueue<Result>(task: () => Result | Promise<Result>): Promise<Result> {
      return new Promise((resolve, reject) => {
        waiting.push(async () => {
          try {
            // Whoever adds a task goes on first.
            await Promise.resolve();
            resolve(await task());
          } catch (error) {
            reject(error);
          }
        });
        startNext();
      });
    },
  };
}
