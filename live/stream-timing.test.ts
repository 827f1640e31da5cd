import { expect, test } from 'vitest';
import { boundedLag, streamTiming } from './stream-timing';

const HEAVY = { TAVLO_LITE_PIPELINE: '0' };
const UNBOUNDED = { TAVLO_LIVE_BOUNDED_LAG: ' OFF ' };

test.each([
  [{}, [3000, 10_000, 400, 700, 650]],
  [UNBOUNDED, [3000, 10_000, 400, 850, 320]],
  [HEAVY, [500, 3500, 800, 700, 650]],
  [{ ...HEAVY, ...UNBOUNDED }, [250, 2000, 200, 850, 320]],
  [{ TAVLO_STREAM_STEP_MS: '1e3', TAVLO_STREAM_LENGTH_MS: '4000' }, [1000, 10_000, 400, 700, 650]],
  [{ ...HEAVY, TAVLO_STREAM_LENGTH_MS: '4000', TAVLO_STREAM_COMMIT_MS: '-1' }, [500, 4000, 800, 700, 650]],
])('with %j the timing is %j', (environment, expected) => {
  const { stepMs, windowMs, keepMs, commitMs, speechTailMs } = streamTiming(environment);
  expect([stepMs, windowMs, keepMs, commitMs, speechTailMs]).toEqual(expected);
});

test.each([
  ['100', 400],
  ['-5', 400],
  ['0', 1500],
  ['soon', 1500],
  ['2500', 2500],
])('the setting %j for waiting audio becomes %i ms', (TAVLO_LIVE_PENDING_CAP_MS, pendingCapMs) => {
  expect(boundedLag({ TAVLO_LIVE_PENDING_CAP_MS }).pendingCapMs).toBe(pendingCapMs);
});
