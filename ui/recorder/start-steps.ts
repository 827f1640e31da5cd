import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { promiseWithTimeout } from '../../core/time-limit';
import { codeOf } from '../../core/user-error';
import { stopTracks } from './media-tracks';

type StepLog = (event: string, fields: Record<string, unknown>) => void;

/** The least time for steps that need no device, even if a slow device has used up the time of the start. */
const LOCAL_STEP_MS = 2000;

export type StartSteps = ReturnType<typeof createStartSteps>;

/** Runs and logs the steps of a start, within a common time limit. */
export function createStartSteps(log: StepLog) {
  const deadline = performance.now() + DEFAULT_WAIT_MS;
  const leftMs = () => Math.max(0, deadline - performance.now());

  async function step<Value>(name: string, work: Promise<Value>, limitMs: number): Promise<Value> {
    log('step', { phase: 'start', kind: name });
    try {
      const value = await promiseWithTimeout(work, limitMs, `${name} timed out`);
      log('step', { phase: 'finish', kind: name });
      return value;
    } catch (error) {
      const isLate = codeOf(error) === 'TIMEOUT';
      log('step', { phase: isLate ? 'timeout' : 'error', kind: name });
      throw error;
    }
  }

  return {
    leftMs,
    /** For steps that the capture needs, and that only fail if something is wrong with this computer. */
    local: <Value>(name: string, work: Promise<Value>) => step(name, work, Math.max(LOCAL_STEP_MS, leftMs())),
    /** For devices that the capture can do without. Returns undefined if the device doesn't open in time. */
    async device(name: string, opening: Promise<MediaStream | null>): Promise<MediaStream | null | undefined> {
      try {
        return await step(name, opening, leftMs());
      } catch {
        void opening.then(stopTracks, () => {}); // it may still open, and nobody else would switch it off
        return undefined;
      }
    },
  };
}
