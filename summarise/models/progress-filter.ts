const LEAST_STEP = 0.01;
const LONGEST_SILENCE_MS = 250;

/** Returns a function that decides which progress is sent to windows, because a download reports thousands of steps. */
export function createProgressFilter(now = Date.now) {
  let told = { fraction: 0, at: now() };
  return (fraction: number): boolean => {
    if (fraction - told.fraction < LEAST_STEP && now() - told.at < LONGEST_SILENCE_MS) return false;
    told = { fraction, at: now() };
    return true;
  };
}
