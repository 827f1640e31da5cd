const EVERY_MS = 1_000;

/**
 * Speech tools say how far they are only after each half minute of sound, which can take them as long. In between, the
 * work is taken to go on as fast as it did so far, up to where the next word is due.
 */
export function steadyPercent(onPercent: (percent: number) => void) {
  let last = { percent: 0, at: Date.now() };
  let step = { percent: 0, ms: 1 };
  const timer = setInterval(() => {
    const share = Math.min(1, (Date.now() - last.at) / step.ms);
    if (step.percent > 0) onPercent(Math.min(99, last.percent + share * step.percent));
  }, EVERY_MS).unref();
  return {
    reached(percent: number) {
      const at = Date.now();
      step = { percent: percent - last.percent, ms: Math.max(1, at - last.at) };
      last = { percent, at };
      onPercent(percent);
    },
    end: () => clearInterval(timer),
  };
}
