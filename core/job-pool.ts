/**
 * Runs tasks in the order in which they come, with a limit on how many run at once. Tasks that can wait start only when
 * no others are waiting.
 */
export function createPool(limit: unknown = 2) {
  const most = Math.max(1, Number(limit) || 2);
  const waiting: { task: () => Promise<void>; canWait: () => boolean }[] = [];
  let running = 0;

  async function start(task: () => Promise<void>) {
    running += 1;
    await task();
    running -= 1;
    startNext();
  }

  function startNext() {
    while (running < most) {
      const urgent = waiting.findIndex(({ canWait }) => !canWait());
      const [next] = waiting.splice(Math.max(0, urgent), 1);
      if (!next) return;
      void start(next.task);
    }
  }

  return {
    enqueue<Result>(work: () => Result | Promise<Result>, canWait = () => false): Promise<Result> {
      return new Promise((resolve, reject) => {
        const task = async () => {
          try {
            // Lets the caller continue before the task starts.
            await Promise.resolve();
            resolve(await work());
          } catch (error) {
            reject(error);
          }
        };
        waiting.push({ task, canWait });
        startNext();
      });
    },
  };
}
