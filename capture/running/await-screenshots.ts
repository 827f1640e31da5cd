import { withTimeout } from '../../core/time-limit';
import type { MeetingSession } from './running-capture';

const SCREENSHOTS_LIMIT_MS = 8_000;

/** Waits for the screenshots of a meeting. If one hangs, only the first call waits for it, and it isn't stored. */
export async function awaitScreenshots(session: MeetingSession): Promise<void> {
  if (session.screenshotsGivenUp) return;
  const done = session.screenshots.then(() => true);
  if (await withTimeout(done, SCREENSHOTS_LIMIT_MS)) return;
  session.screenshotsGivenUp = true;
  console.warn('Meeting screenshot capture did not finish; continuing without it.');
}
