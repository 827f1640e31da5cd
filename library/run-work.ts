import { accountChanged, type LibraryContext, stillBound } from '../account/library-context';
import { inBackground } from '../core/in-background';
import { createPool } from '../core/job-pool';
import { codeOf, userError } from '../core/user-error';
import type { CatalogueConnection } from './catalogue/catalogue-connection';
import { requireLibraryFolder } from './storage';

/** What is still to be done for one recording or meeting. */
export type Job = {
  /** The recording's or the meeting's. */
  id: string;
  /** Whose it is. */
  accountId: string;
};

/** What a job may rely on while it runs. */
export type Hold<Row> = {
  /** Where it has begun. */
  context: LibraryContext;
  /** Aborted as soon as nobody wants the result any more. */
  signal: AbortSignal;
  /** Ask before each write: fails when the recording is being deleted, another account in use or the drive away. */
  check: () => void;
  /** The same, and answers the recording as it is by now. */
  current: () => Promise<Row>;
};

type Kind<J extends Job, Row> = {
  /** How many run at once: all, where something else gives them their turns. */
  atOnce?: number;
  /** The notes on disk, whoever's they are; earlier versions did not tell. Without any, a restart ends the work. */
  load?: () => (Omit<J, 'accountId'> & { accountId?: string })[];
  save?: (job: J) => void;
  drop?: (id: string) => void;
  /** Null when the open catalogue does not know it. */
  find: (job: J) => Promise<Row | null>;
  run: (job: J, hold: Hold<Row>) => Promise<unknown>;
  /** Tells whoever waits for the result why there is none. Without it, the job is tried again with the next one. */
  failed?: (job: J, error: unknown) => unknown;
};

type Outside = {
  /** Whose library is in use. */
  libraryContext: () => LibraryContext;
  connection: Pick<CatalogueConnection, 'standsIn'>;
};

const GONE = 'RECORDING_NOT_FOUND';
const gone = () => userError(GONE, 'Recording not found.');

const catalogueAway = (cause?: unknown) =>
  userError('CATALOGUE_AWAY', 'The library database does not answer. Try again in a moment.', cause);

/** Say nothing about the recording: the job goes on when they have passed. */
const PASSING = ['ACCOUNT_CHANGED', 'LIBRARY_AWAY', 'CATALOGUE_AWAY'];

export type Work = ReturnType<typeof createWork>;

/**
 * Runs what follows a capture. Such work outlives the program, another account in between and a drive that is away, but
 * not its recording. All that is decided here; the jobs know only their steps.
 */
export function createWork(outside: Outside) {
  const kinds: Pick<ReturnType<typeof createKind>, 'resume' | 'stop' | 'forget'>[] = [];
  return {
    /** `name` stands in the log. */
    add<J extends Job, Row>(name: string, kind: Kind<J, Row>) {
      const jobs = createKind(name, kind, outside);
      kinds.push(jobs);
      return jobs;
    },

    /** At the start, and whenever another account's files have come into use. */
    resume() {
      for (const kind of kinds) kind.resume();
    },

    /** Nobody works on a recording while it is deleted, and nothing is owed to it once it is. */
    async whileDeleting(id: string, remove: () => Promise<unknown>): Promise<void> {
      for (const kind of kinds) kind.stop(id);
      await remove();
      for (const kind of kinds) kind.forget(id);
    },
  };
}

function createKind<J extends Job, Row>(name: string, kind: Kind<J, Row>, { libraryContext, connection }: Outside) {
  type Entry = { job: J; leaving: AbortController; end: Promise<void> | null };
  const pool = createPool(kind.atOnce ?? Number.POSITIVE_INFINITY);
  /** Those that run or wait for their turn, and without an `end` those that wait for their account. */
  const jobs = new Map<string, Entry>();
  const isOurs = (job: Job) => stillBound(libraryContext, job);

  async function run({ job, leaving: { signal } }: Entry) {
    const context = libraryContext();
    function check() {
      signal.throwIfAborted();
      if (!isOurs(job)) throw accountChanged();
      requireLibraryFolder({ localBucket: context.folder });
    }
    async function current(): Promise<Row> {
      const row = await kind.find(job).catch((error) => {
        throw catalogueAway(error);
      });
      check();
      if (row) return row;
      // One that was opened in the place of another need not know the recording, which is not deleted for that.
      const isAnother = connection.standsIn() || libraryContext().generation !== context.generation;
      throw isAnother ? catalogueAway() : gone();
    }
    try {
      check();
      await kind.run(job, { context, signal, check, current });
    } catch (error) {
      // What keeps the job from going on explains every other failure.
      await current();
      throw error;
    }
  }

  async function settle(entry: Entry, error: unknown) {
    const { job, leaving } = entry;
    const code = codeOf(error) ?? '';
    if (code === 'ACCOUNT_CHANGED') {
      entry.end = null;
      // It may be back already.
      if (leaving.signal.aborted && isOurs(job)) begin(job);
      return;
    }
    // Whatever is told from now on must not say that the job is still under way.
    if (jobs.get(job.id) === entry) jobs.delete(job.id);
    if (error && code !== GONE) {
      console.warn(`tavlo: ${name} failed`, job.id, error);
      await kind.failed?.(job, error);
      if (!kind.failed || PASSING.includes(code)) return;
    }
    // A deletion can fail, and then the note is still needed.
    if (!leaving.signal.aborted && !jobs.has(job.id)) kind.drop?.(job.id);
  }

  function begin(job: J): Promise<void> {
    const entry: Entry = { job, leaving: new AbortController(), end: null };
    jobs.set(job.id, entry);
    entry.end = pool.enqueue(async () => {
      try {
        await run(entry);
      } catch (error) {
        await settle(entry, error);
        throw error;
      }
      await settle(entry, null);
    });
    // Nobody need wait for it.
    entry.end.catch(() => {});
    return entry.end;
  }

  function resume() {
    for (const { job, leaving, end } of jobs.values()) if (end && !isOurs(job)) leaving.abort(accountChanged());
    inBackground(`tavlo: ${name}`, () => {
      const { accountId } = libraryContext();
      const noted = (kind.load?.() ?? []).map((job) => ({ accountId, ...job }) as J);
      const waiting = [...jobs.values()].filter(({ end }) => !end).map(({ job }) => job);
      for (const job of [...waiting, ...noted]) if (isOurs(job) && !jobs.get(job.id)?.end) begin(job);
    });
  }

  return {
    /** What is still to come, by recording. */
    underWay: jobs as ReadonlyMap<string, unknown>,

    /** Whoever asks again meanwhile waits for the same end. */
    start(wanted: Omit<J, 'accountId'>): Promise<void> {
      const known = jobs.get(wanted.id)?.end;
      if (known) return known;
      const job = { accountId: libraryContext().accountId, ...wanted } as J;
      try {
        kind.save?.(job);
      } catch (error) {
        console.warn(`tavlo: ${name} could not be noted`, job.id, error);
      }
      const end = begin(job);
      // The disk may have room again, and the drive be back.
      resume();
      return end;
    },

    resume,
    stop: (id: string) => jobs.get(id)?.leaving.abort(gone()),
    forget(id: string) {
      jobs.delete(id);
      kind.drop?.(id);
    },
  };
}
