/**
 * Records what live transcription does, for finding out later why captions were late. It never disturbs the capture:
 * events are written in the background, and failed writes are ignored.
 */

import { constants } from 'node:fs';
import { appendFile, copyFile, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isProfilingLive } from '../core/live-profiling';
import { createSerialQueue } from '../core/serial-queue';

type Environment = Record<string, string | undefined>;

/** The time of the event, its name and its details. */
export type LiveTraceRow = { t: number; e: string; [field: string]: unknown };

const FILE = 'live-pipeline-trace.jsonl';
const MOST_LINES = 2000;
const LINES_LEFT = 1500;
const KEPT_COPIES = 40;

const isOn = (value = '') => ['1', 'true', 'yes'].includes(value.toLowerCase());

const traceEnabled = (environment: Environment = process.env) => isOn(environment.TAVLO_LIVE_TRACE);

/** Whether published lines are also logged to the console. */
export const liveDraftLogEnabled = (environment: Environment = process.env) =>
  !['0', 'false', 'no'].includes(environment.TAVLO_LIVE_LOG_DRAFT?.toLowerCase() ?? '') &&
  (isProfilingLive(environment) || isOn(environment.TAVLO_LIVE_LOG_DRAFT));

type LivePipelineTrace = ReturnType<typeof createLivePipelineTrace>;

/** Writes into the work folder, which must exist. */
export function createLivePipelineTrace(workDir: string, { enabled = traceEnabled() } = {}) {
  const file = join(workDir, FILE);
  const inTurn = createSerialQueue();
  let isEnabled = enabled;
  let rows: string[] = [];
  let unwritten = 0;

  const asLines = (some: readonly string[]) => some.map((row) => `${row}\n`).join('');

  async function write() {
    if (!isEnabled || unwritten === 0) return;
    const fresh = rows.slice(-unwritten);
    unwritten = 0;
    if (rows.length > MOST_LINES) {
      rows = rows.slice(-LINES_LEFT);
      await writeFile(file, asLines(rows), { mode: 0o600 });
    } else await appendFile(file, asLines(fresh), { mode: 0o600 });
  }

  return {
    file,
    event(name: string, fields: Record<string, unknown> = {}) {
      if (!isEnabled) return;
      rows.push(JSON.stringify({ t: Date.now(), e: name, ...fields }));
      unwritten += 1;
      inTurn(write).catch(() => {});
    },
    /** The newest rows. */
    readTail: (count = 80): LiveTraceRow[] => rows.slice(-count).map((row) => JSON.parse(row)),
    /** Records nothing more, because the capture is discarded. */
    end() {
      isEnabled = false;
    },
    /** Resolves once everything recorded so far is on disk. */
    settled: () => inTurn(async () => {}),
  };
}

// --- What a trace tells -------------------------------------------------------------------------------------------------

export type LiveTraceSummary = ReturnType<typeof summarizeTraceRows>;

/** Shows where the time between speech and captions was spent. */
export function summarizeTraceRows(rows: readonly LiveTraceRow[]) {
  const named = (name: string) => rows.filter(({ e }) => e === name);
  const inferred = named('infer_window');
  const done = named('pump_job_end');
  const inferPaths = named('infer_path').map(({ path }) => String(path));
  const sum = (some: readonly LiveTraceRow[], field: string) =>
    some.reduce((total, row) => total + (Number(row[field]) || 0), 0);
  const mean = (some: readonly LiveTraceRow[], field: string) => Math.round(sum(some, field) / some.length);
  const largest = (some: readonly LiveTraceRow[], field: string) =>
    Math.max(...some.map((row) => Number(row[field]) || 0));

  const inferProfile = inferred.length
    ? {
        windows: inferred.length,
        avgInferMs: mean(inferred, 'inferMs'),
        avgPcmMs: mean(inferred, 'pcmMs'),
        maxInferMs: largest(inferred, 'inferMs'),
        realTimeRatio: Number((sum(inferred, 'inferMs') / Math.max(1, sum(inferred, 'pcmMs'))).toFixed(2)),
      }
    : null;
  if (!done.length) return { events: rows.length, inferProfile, lagProfile: null, inferPaths };

  const cliFallbacks = inferPaths.filter((path) => path.startsWith('cli')).length;
  const lag = {
    windows: done.length,
    avgQueueWaitMs: mean(done, 'queueWaitMs'),
    avgPumpMs: mean(done, 'pumpMs'),
    avgCaptionLagMs: mean(done, 'captionLagMs'),
    maxCaptionLagMs: largest(done, 'captionLagMs'),
  };
  function bottleneck(): string {
    if (cliFallbacks > 0) return 'cli_fallback';
    if (lag.avgQueueWaitMs > lag.avgPumpMs) return 'queue_wait';
    return (inferProfile?.realTimeRatio ?? 0) > 2.5 ? 'slow_infer' : 'vad_coalesce_or_backlog';
  }
  const lagProfile = {
    ...lag,
    ...(cliFallbacks > 0 && { cliFallbacks }),
    ...(lag.maxCaptionLagMs > 4000 && { likelyBottleneck: bottleneck() }),
  };
  return { events: rows.length, inferProfile, lagProfile, inferPaths };
}

/** Copies the trace and its summary to the user's private data, because the folder of the capture is soon deleted. */
export async function persistLivePipelineTrace(
  trace: Pick<LivePipelineTrace, 'file' | 'settled'>,
  { userData, meetingId = '' }: { userData: string; meetingId?: string },
): Promise<{ file: string; summary: LiveTraceSummary } | null> {
  try {
    await trace.settled();
    const folder = join(userData, 'live-traces');
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const name = meetingId.replace(/[^\w-]/g, '') || 'session';
    const copy = join(folder, `${name}-${new Date().toISOString().replace(/[:.]/g, '-')}`);
    const file = `${copy}.jsonl`;
    await copyFile(trace.file, file, constants.COPYFILE_EXCL);
    const rows = (await readFile(file, 'utf8')).split('\n').filter(Boolean);
    const summary = summarizeTraceRows(rows.map((row) => JSON.parse(row)));
    await writeFile(`${copy}.summary.json`, JSON.stringify({ ...summary, file }, null, 2), { mode: 0o600 });
    if (isProfilingLive()) console.log('tavlo: live profile summary', summary, 'tavlo: live trace saved', file);
    await removeOldCopies(folder);
    return { file, summary };
  } catch {
    return null;
  }
}

const stampOf = (name: string) => /\d{4}-\d\d-\d\dT[\d-]+Z/.exec(name)?.[0] ?? '';

async function removeOldCopies(folder: string): Promise<void> {
  const stamps = [...new Set((await readdir(folder)).map(stampOf))].sort().reverse();
  const old = new Set(stamps.slice(KEPT_COPIES));
  for (const name of await readdir(folder)) {
    if (old.has(stampOf(name))) await rm(join(folder, name), { force: true });
  }
}
