import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createLivePipelineTrace, persistLivePipelineTrace, summarizeTraceRows } from './live-pipeline-trace';

const folder = mkdtempSync(join(tmpdir(), 'trace-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('keeps only the newest rows of a trace, and only the newest copies', async () => {
  const trace = createLivePipelineTrace(folder, { enabled: true });
  const onDisk = () => readFileSync(trace.file, 'utf8').trimEnd().split('\n');
  trace.event('live_mode', { mode: 'stream', reason: undefined });
  await trace.settled();
  expect(onDisk()).toEqual([expect.stringMatching(/^\{"t":\d+,"e":"live_mode","mode":"stream"\}$/)]);
  for (let chunks = 0; chunks < 2000; chunks += 1) trace.event('stream_ingress', { chunks });
  await trace.settled();
  expect(onDisk()).toHaveLength(1500);
  expect(trace.readTail(1)).toEqual([{ t: expect.any(Number), e: 'stream_ingress', chunks: 1999 }]);

  const copies = join(folder, 'live-traces');
  await mkdir(copies);
  const old = Array.from({ length: 40 }, (_, i) => `session-2020-01-01T00-00-${10 + i}-000Z.jsonl`);
  for (const name of old) writeFileSync(join(copies, name), '');
  const saved = await persistLivePipelineTrace(trace, { userData: folder, meetingId: '../a b' });
  expect(basename(saved?.file ?? '')).toMatch(/^ab-20\d\d-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.jsonl$/);
  expect(saved?.summary.events).toBe(1500);
  expect(readdirSync(copies).filter((name) => name.startsWith('session'))).toEqual(old.slice(1));

  trace.end();
  trace.event('drain_start');
  await trace.settled();
  expect(onDisk()).toHaveLength(1500);
  expect(await persistLivePipelineTrace({ ...trace, file: join(folder, 'none') }, { userData: folder })).toBeNull();
});

const row = (e: string, fields: object) => ({ t: 0, e, ...fields });

test('summarises how fast windows were transcribed', () => {
  expect(summarizeTraceRows([])).toEqual({ events: 0, inferProfile: null, lagProfile: null, inferPaths: [] });
  const windows = [
    row('infer_window', { inferMs: 300, pcmMs: 400 }),
    row('infer_window', { inferMs: 500, pcmMs: 400 }),
  ];
  const profile = { windows: 2, avgInferMs: 400, avgPcmMs: 400, maxInferMs: 500, realTimeRatio: 1 };
  expect(summarizeTraceRows(windows).inferProfile).toEqual(profile);
});

test.each([
  [5000, 0, 2, 'cli_fallback'],
  [4001, 20, 0, 'queue_wait'],
  [4001, 0, 0, 'vad_coalesce_or_backlog'],
  [4000, 20, 2, undefined],
])('with a lag of %i ms, a queue wait of %i ms and %i command-line runs, the likely bottleneck is %s', (...given) => {
  const [captionLagMs, queueWaitMs, cliRuns, likelyBottleneck] = given;
  const rows = [
    row('pump_job_end', { captionLagMs, queueWaitMs, pumpMs: 10 }),
    ...Array(cliRuns).fill(row('infer_path', { path: 'cli_ok' })),
  ];
  expect(summarizeTraceRows(rows).lagProfile?.likelyBottleneck).toBe(likelyBottleneck);
});
