const EVERY_MS = 1_000;

/**
 * Makes the progress of speech tools look steady. They only report it after each half minute of audio, which may take
 * them just as long. Until the next report, the percentage grows at the same pace, up to where that report is expected.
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
