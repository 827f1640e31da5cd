import { computeRms } from './audio-graph';

/** Two ways in which a microphone fails without saying so: no samples at all, or nothing but zeros. */

const STALL_MS = 2000;
const LONGEST_BETWEEN_TESTS_MS = 500;
export const SILENT_RMS = 1e-7;
/** About two seconds of blocks of 2048 samples. */
const SILENT_BLOCKS = 48;

type StallWatchdogOptions = {
  /** While this is false, no samples are expected. */
  isActive: () => boolean;
  onStall: () => void;
  stallMs?: number;
  now?: () => number;
};

export function createStallWatchdog({ isActive, onStall, stallMs = STALL_MS, now = Date.now }: StallWatchdogOptions) {
  let lastBeat = now();
  let hasFired = false;
  const timer = setInterval(
    () => {
      if (!isActive()) lastBeat = now();
      else if (!hasFired && now() - lastBeat >= stallMs) {
        hasFired = true;
        onStall();
      }
    },
    Math.min(LONGEST_BETWEEN_TESTS_MS, stallMs),
  );
  return {
    beat() {
      lastBeat = now();
      hasFired = false;
    },
    stop: () => clearInterval(timer),
  };
}

type DeadAirOptions = {
  isStopping: () => boolean;
  onDeadAir: () => void;
  rmsLimit?: number;
  frameLimit?: number;
};

/**
 * Even a quiet room has some noise: exact silence comes from a device that has stopped listening, or that the user has
 * muted at the device. So without any sound in between it takes longer each time until the device is given up again.
 */
export function createDeadAirDetector({
  isStopping,
  onDeadAir,
  rmsLimit = SILENT_RMS,
  frameLimit = SILENT_BLOCKS,
}: DeadAirOptions) {
  let silentBlocks = 0;
  let patience = frameLimit;
  let hasFired = false;
  return {
    push(samples: ArrayLike<number>) {
      if (isStopping()) return;
      if (computeRms(samples) > rmsLimit) {
        silentBlocks = 0;
        patience = frameLimit;
        return;
      }
      silentBlocks += 1;
      if (silentBlocks < patience || hasFired) return;
      hasFired = true;
      patience *= 2;
      onDeadAir();
    },
    reset() {
      silentBlocks = 0;
      hasFired = false;
    },
  };
}
