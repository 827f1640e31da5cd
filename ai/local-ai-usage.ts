import { randomUUID } from 'node:crypto';
import { readJsonRecord, writeStateFileSync } from '../core/state-file';

/** How many units a minute of each kind of work counts. */
const TASK_UNITS = {
  meeting_transcript: 3,
  capture_transcript: 3,
  meeting_summary: 3,
  capture_summary: 3,
  summary_update: 1,
  meeting_ask: 1,
  title: 1,
  tags: 1,
  velmo_ad_tags: 1,
};
const CHARS_PER_MINUTE = 900;
/** The most events in one request. The service refuses longer ones, however often they are sent. */
const TOLD_AT_ONCE = 200;
/** The text of these tasks has no duration, so its length is counted. */
const MEASURED_BY_TEXT = ['summary_update', 'meeting_ask'];

export type UsageTask = keyof typeof TASK_UNITS;
type Measure = {
  durationMs?: number;
  chars?: number;
  /** The account that the work was done for; by default the one in use. */
  accountId?: string;
};

export type LocalAiUsageEvent = {
  id: string;
  task: UsageTask;
  billedUnits: number;
  durationMs: number;
  chars: number;
  createdAt: string;
  /** Whether the hosted service knows about it. Only earlier versions kept such events. */
  synced: boolean;
  /** The account that the work was done for. It isn't sent to the service. */
  accountId?: string;
};

type Report = { signedIn?: boolean; offline?: unknown; ok?: unknown; accepted?: unknown };

/** The hosted service's figures. */
export type UsageFigures = Record<string, unknown> & { allowance?: number; used?: number; includedUsed?: number };

type Outside = {
  file: string;
  accountId: () => string;
  isOnline: () => boolean;
  /** Reports events to the hosted service. */
  report: (events: Omit<LocalAiUsageEvent, 'accountId'>[]) => Promise<Report>;
  now?: () => Date;
};

export type LocalAiUsage = ReturnType<typeof createLocalAiUsage>;

/** Counts work that is done. If that fails, the error is only logged, because the work itself was successful. */
export function countQuietly(usage: Pick<LocalAiUsage, 'flush'>, record: () => unknown) {
  try {
    record();
    usage.flush().catch(() => {});
  } catch (error) {
    console.warn('tavlo: on-device AI could not be counted', error);
  }
}

function unitsFor(task: UsageTask, { durationMs = 0, chars = 0 }: Measure): number {
  const byTime = durationMs > 0 && !MEASURED_BY_TEXT.includes(task);
  const minutes = Math.ceil(byTime ? durationMs / 60_000 : chars / CHARS_PER_MINUTE);
  return TASK_UNITS[task] * Math.max(1, minutes);
}

/** Counts what on-device AI has done, and keeps it until the hosted service has noted it. */
export function createLocalAiUsage({ file, accountId, isOnline, report, now = () => new Date() }: Outside) {
  function read(): LocalAiUsageEvent[] {
    const events = readJsonRecord(file)?.events;
    return Array.isArray(events) ? events : [];
  }
  const write = (events: LocalAiUsageEvent[]) =>
    writeStateFileSync(file, JSON.stringify({ version: 1, events }, null, 2));

  const pendingEvents = () =>
    read().filter((event) => !event.synced && (event.accountId ?? accountId()) === accountId());
  const pendingUnits = () => pendingEvents().reduce((sum, { billedUnits }) => sum + billedUnits, 0);

  function record(task: UsageTask, measure: Measure): LocalAiUsageEvent {
    const { durationMs = 0, chars = 0, accountId: whose = accountId() } = measure;
    const billedUnits = unitsFor(task, { durationMs, chars });
    const createdAt = now().toISOString();
    const event = {
      id: randomUUID(),
      task,
      billedUnits,
      durationMs,
      chars,
      createdAt,
      synced: false,
      accountId: whose,
    };
    write([...read(), event]);
    return event;
  }

  return {
    /** Ask for this before long work, because another account may be in use when it ends. */
    accountId,
    record,
    pendingEvents,
    pendingUnits,

    /** Counts written notes, and also the title and the tags that came with them. */
    recordLocalPath(
      { title, tags }: { title: string | null; tags: readonly string[] },
      task: UsageTask,
      measure: Measure,
    ) {
      record(task, measure);
      if (!['capture_summary', 'meeting_summary'].includes(task)) return;
      if (title) record('title', measure);
      if (tags.length) record('tags', measure);
    },

    /** Reports to the hosted service what it doesn't know yet. What it doesn't accept is sent again next time. */
    async flush(): Promise<number> {
      const told = new Set<string>();
      let taken = 0;
      for (;;) {
        const untold = pendingEvents().filter(({ id }) => !told.has(id));
        const some = untold.slice(0, TOLD_AT_ONCE);
        if (some.length === 0 || !isOnline()) return taken;
        for (const { id } of some) told.add(id);
        const answer = await report(some.map(({ accountId: _, ...event }) => event));
        if (answer.signedIn === false || answer.offline) return taken;
        const named = Array.isArray(answer.accepted) ? answer.accepted : [];
        const accepted = new Set(named.length === 0 && answer.ok ? some.map(({ id }) => id) : named);
        // Others may have come in the meantime.
        const waiting = read().filter(({ synced }) => !synced);
        const left = waiting.filter(({ id }) => !accepted.has(id));
        write(left);
        taken += waiting.length - left.length;
      }
    },

    withPending<Figures extends UsageFigures>(figures: Figures) {
      const pending = pendingUnits();
      const used = Number(figures.used) || 0;
      const includedUsed = Number(figures.includedUsed ?? used) + pending;
      return {
        ...figures,
        used: used + pending,
        includedUsed,
        localUsed: (Number(figures.localUsed) || 0) + pending,
        localPending: pending,
        remaining: Math.max(0, (Number(figures.allowance) || 0) - includedUsed),
      };
    },
  };
}
