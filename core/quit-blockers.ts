/** What the user would lose. */
export type Loss = 'capture' | 'export' | 'share' | 'recording' | 'words';

export type QuitBlockers = ReturnType<typeof createQuitBlockers>;

/** Keeps track of work that the next start can't continue. If the user quits during such work, Tavlo asks first. */
export function createQuitBlockers() {
  const running = new Map<Promise<unknown>, Loss>();
  return {
    during(loss: Loss, work: Promise<unknown>) {
      const forget = () => void running.delete(work);
      running.set(work, loss);
      work.then(forget, forget);
    },
    now: () => [...new Set(running.values())],
    /** Settles once everything that is running now has ended. */
    whenOver: () => Promise.allSettled(running.keys()),
  };
}
