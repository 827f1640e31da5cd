import { bridge } from './bridge';
import { useAnswer } from './use-answer';

/** What waits until the current recording ends. */
export type Waiting = { summary: boolean; transcript: boolean };

/** No summary begins during a recording. Transcripts only wait if this computer has no room for both. */
export function useWaiting(isCapturing: boolean): Waiting {
  const [hasNoRoom] = useAnswer(false, async () => isCapturing && bridge().transcriptsWait(), [isCapturing]);
  return { summary: isCapturing, transcript: isCapturing && hasNoRoom };
}
