const LEAST_STEP = 0.01;
const LONGEST_SILENCE_MS = 250;

/** Tells which steps of a download windows should hear of: there are thousands of them. */
export function createProgressFilter(now = Date.now) {
  let told = { fraction: 0, at: now() };
  return (fraction: number): boolean => {
    if (fraction - told.fraction < LEAST_STEP && now() - told.at < LONGEST_SILENCE_MS) return false;
    told = { fraction, at: now() };
    return true;
  };
}
