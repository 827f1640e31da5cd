import { existsSync, renameSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { moduleFolder, resourcesFolder } from '../../core/folders';
import { redactSensitiveUrl } from '../../core/redact-url';
import { createSerialQueue } from '../../core/serial-queue';
import { withTimeout } from '../../core/time-limit';
import { userError } from '../../core/user-error';
import {
  type CatalogueEngine,
  type CatalogueKind,
  type CatalogueParameter,
  type CatalogueRow,
  type CatalogueStatement,
  type StoredValue,
  storedValues,
} from './catalogue-engine';
import { openSqliteInMemory } from './catalogue-memory';
import { migrate } from './catalogue-migrations';
import {
  isStatementRejected,
  notConnected,
  openPostgres,
  type PostgresEngine,
  requirePostgresUrl,
  testPostgres,
} from './catalogue-postgres';
import { type LastRows, type PushResult, pushCatalogue, readSqliteCatalogue } from './catalogue-push';
import { openSqliteFile } from './catalogue-sqlite';
import { isDamaged, rescueRows, setAside } from './damaged-catalogue';
import { dockerAvailable } from './docker';
import { type FollowedDatabase, followDatabase, type IsHere, noteChanges, ownFileBehind } from './own-file';

const ASKED_AFTER_MS = 3_000;
const LAST_WRITES_MS = 1_000;

export type { CatalogueKind, CatalogueParameter, CatalogueRow, CatalogueStatement } from './catalogue-engine';

export type CatalogueStatus = { kind: CatalogueKind; connected: boolean; dockerAvailable: boolean };

export type CatalogueChoice = {
  /** `postgres`, or anything else for the SQLite file. */
  kind?: string;
  sqlitePath?: string;
  postgresUrl?: string;
};

type Opening = CatalogueChoice & {
  schemaSql: string;
  /** Whether a row of a shared database is a recording or meeting of the account that owns the file. */
  isOurs?: (row: CatalogueRow) => boolean;
  /** How long to wait for the server of a shared database, if less than usual. */
  serverLimitMs?: number;
};

/** The code of a read that failed because another database was opened meanwhile. The caller can read again. */
export const CATALOGUE_REPLACED = 'CATALOGUE_REPLACED';

type Outside = {
  openEmbedded: (path: string) => Promise<CatalogueEngine>;
  /** The folders in which to look for the compiled module of the in-memory engine. */
  engineFolders: string[];
  docker: string;
  /** Called when a file is damaged, with a message that says what could be saved. */
  onDamage: (error: Error) => void;
};

const OUTSIDE: Outside = {
  openEmbedded: openSqliteFile,
  engineFolders: [resourcesFolder, moduleFolder],
  docker: 'docker',
  onDamage: (error) => console.error(error.message),
};

export type Catalogue = ReturnType<typeof createCatalogue>;

/**
 * The index of the library: one open database for the whole main process, either a SQLite file of the account or
 * PostgreSQL. Statements have `?` placeholders and must run on both.
 */
export function createCatalogue(given: Partial<Outside> = {}) {
  const { openEmbedded, engineFolders, docker, onDamage } = { ...OUTSIDE, ...given };
  let engine: CatalogueEngine | null = null;
  /** The open database, if it is a shared one that the account's own file follows. */
  let followed: FollowedDatabase | null = null;
  /** All files that aren't closed yet. The previous one may still be writing. */
  const openFiles = new Set<CatalogueEngine>();
  /** The account's own file, also while a shared database is open instead. */
  let openedFile = { path: '', schemaSql: '' };
  /**
   * A damaged file that couldn't be replaced, as on a full disk. It stays in use until the catalogue is opened again.
   */
  let unrescued: CatalogueEngine | null = null;
  let kind: CatalogueKind = 'sqlite';
  let generation = 0;
  let writes = 0;
  /** Opens and closes one after another: two at once would leave a database open forever. */
  const inTurn = createSerialQueue();
  const unwritten = new Set<Promise<void>>();
  /** Each of these stops waiting for an answer from a server. */
  const giveUps = new Set<(error: Error) => void>();
  /** Settles when the database is open that replaces another one. */
  let replacing: Promise<void> | null = null;

  async function openFile(path: string): Promise<CatalogueEngine> {
    const file = await openEmbedded(path).catch((error) => {
      console.warn('tavlo: the catalogue uses SQLite in memory', error);
      return openSqliteInMemory(path, engineFolders);
    });
    openFiles.add(file);
    return { ...file, close: () => file.close().finally(() => openFiles.delete(file)) };
  }

  async function openMigrated({ path, schemaSql }: typeof openedFile): Promise<CatalogueEngine> {
    const file = await openFile(path);
    try {
      // Otherwise a power cut can undo changes of the last few seconds.
      await file.exec('PRAGMA synchronous = EXTRA');
      await migrate(file, schemaSql);
      await noteChanges(file);
      return file;
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  /**
   * Copies a damaged file into a new one and returns how many rows lack something. If this fails, the new file isn't
   * used: half a catalogue would look like a complete one.
   */
  async function rescue(file: typeof openedFile, rescued: string): Promise<number> {
    const whole = await openMigrated({ ...file, path: rescued });
    try {
      const damaged = await openFile(file.path);
      return await rescueRows(damaged, whole).finally(() => damaged.close());
    } finally {
      await whole.close();
    }
  }

  /**
   * Replaces a damaged file by a new one with everything that can still be read. Otherwise the program could never
   * start again.
   */
  async function replaceDamaged(file: typeof openedFile): Promise<CatalogueEngine> {
    const rescued = rescuedPath(file.path);
    removeDatabase(rescued);
    const lacking = await rescue(file, rescued).catch((error) => {
      removeDatabase(rescued);
      throw notRescued(error);
    });
    const kept = setAside(file.path);
    renameSync(rescued, file.path);
    onDamage(damagedCatalogue(lacking, kept));
    return openMigrated(file);
  }

  /** Keeps a damaged file in use if it can't be replaced, because the program is already running. */
  async function replaceOrKeep(file: typeof openedFile): Promise<CatalogueEngine> {
    try {
      return await replaceDamaged(file);
    } catch (error) {
      onDamage(error as Error);
      unrescued = await openMigrated(file);
      return unrescued;
    }
  }

  async function openAccountFile(file: typeof openedFile): Promise<CatalogueEngine> {
    await mkdir(dirname(file.path), { recursive: true });
    // The program ended after a rescue had moved the damaged file away, but before the new one took its name.
    if (!existsSync(file.path) && existsSync(rescuedPath(file.path))) renameSync(rescuedPath(file.path), file.path);
    try {
      return await openMigrated(file);
    } catch (error) {
      if (!isDamaged(error)) throw error;
      console.error('tavlo: the catalogue is damaged', error);
      return replaceDamaged(file);
    }
  }

  async function openShared({ postgresUrl, schemaSql, isOurs = () => false, serverLimitMs }: Opening) {
    const address = requirePostgresUrl(postgresUrl);
    const database = await openPostgres(address, serverLimitMs);
    try {
      await migrate(database, schemaSql);
      return await withOwnFile(database, address, isOurs);
    } catch (error) {
      await database.close();
      throw notConnected(error);
    }
  }

  async function withOwnFile(
    database: PostgresEngine,
    address: string,
    isOurs: (row: CatalogueRow) => boolean,
  ): Promise<CatalogueEngine> {
    if (!openedFile.path) return database;
    const own = await openAccountFile(openedFile).catch((error) => {
      console.warn('tavlo: the shared database serves without the account’s own file', error);
      return null;
    });
    if (!own) return database;
    try {
      // Earlier versions have stored the address in the file, without the password, to identify the database.
      followed = await followDatabase(own, database, redactSensitiveUrl(address), isOurs);
      return followed;
    } catch (error) {
      await own.close();
      throw error;
    }
  }

  /** Replaces the open database. Queries that come meanwhile wait for the new one. */
  async function replace(open: () => Promise<void>): Promise<void> {
    const turn = inTurn(open);
    const end = turn.catch(() => {});
    replacing = end;
    await turn.finally(() => {
      if (replacing === end) replacing = null;
    });
  }

  /**
   * Called when a query has failed, which is how damage to a file or the loss of a server is noticed. Replaces a
   * damaged file by a new one, and a lost server by the account's own file. Throws any other error again.
   */
  async function replaceIfBroken(open: CatalogueEngine, error: unknown) {
    const isLost = open.kind === 'postgres' && openedFile.path !== '' && !isStatementRejected(error);
    const isReplaceable = open.kind === 'sqlite' && open !== unrescued && isDamaged(error);
    if (!isLost && !isReplaceable) throw error;
    await replace(async () => {
      // Several queries can fail at once, and the first one has replaced the database already.
      if (engine !== open) return;
      console.warn(`tavlo: the catalogue is ${isLost ? 'away' : 'damaged'}`, error);
      await closeNow();
      engine = await (isLost ? openAccountFile : replaceOrKeep)(openedFile);
      kind = 'sqlite';
    });
  }

  async function whenReplaced(): Promise<void> {
    const { path } = openedFile;
    while (replacing) {
      await replacing;
      // If the new database didn't open, the account's own file is being opened by now.
      await nextTurn();
    }
    if (openedFile.path !== path) throw catalogueClosed();
  }

  /**
   * A server can be silent for hours, for example when the computer has left its network. So while a query takes long,
   * this asks the server something simple: if it is only slow, it answers that.
   */
  async function answerOf<Result>({ ask }: CatalogueEngine, work: Promise<Result>): Promise<Result> {
    if (!ask) return work;
    const isOver = work.then(
      () => true,
      () => true,
    );
    async function asking() {
      while (!(await withTimeout(isOver, ASKED_AFTER_MS))) await ask?.();
    }
    await new Promise<void>((resolve, reject) => {
      giveUps.add(reject);
      asking()
        .then(resolve, reject)
        .finally(() => giveUps.delete(reject));
      void isOver.then(() => resolve());
    });
    return work;
  }

  async function using<Result>(work: (open: CatalogueEngine) => Promise<Result>): Promise<Result> {
    if (replacing) await whenReplaced();
    const [open, { path }] = [opened(), openedFile];
    try {
      return await answerOf(open, work(open));
    } catch (error) {
      await replaceIfBroken(open, error);
      // Another account's catalogue can be open by now.
      if (openedFile.path !== path) throw error;
      return work(opened());
    }
  }

  async function closeNow() {
    generation += 1;
    const closing = engine;
    engine = null;
    followed = null;
    // The next database has to open even if this one doesn't close properly.
    await closing?.close().catch((error) => console.error('tavlo: the catalogue lacks what was written last', error));
  }

  function opened(): CatalogueEngine {
    if (engine) return engine;
    throw catalogueClosed();
  }

  /** Counts each write twice, before and after, so that a result read in between doesn't pass for the newest. */
  async function writing(work: (open: CatalogueEngine) => Promise<void>): Promise<void> {
    if (replacing) await whenReplaced();
    opened();
    writes += 1;
    const written = using(work).finally(() => {
      writes += 1;
      unwritten.delete(written);
    });
    unwritten.add(written);
    await written;
  }

  /** What a silent server hasn't accepted goes into the account's own file, and to the server another time. */
  async function writeLast() {
    const written = Promise.allSettled(unwritten);
    if (await withTimeout(written, LAST_WRITES_MS)) return;
    for (const giveUp of giveUps) giveUp(new Error('The program ends, and the server of the catalogue is silent.'));
    await written;
  }

  return {
    /** Closes the open database and opens another one, updated to the current schema. */
    open(choice: Opening): Promise<void> {
      return replace(async () => {
        await closeNow();
        openedFile = { path: choice.sqlitePath ?? '', schemaSql: choice.schemaSql };
        const next = choice.kind === 'postgres' ? 'postgres' : 'sqlite';
        try {
          engine = await (next === 'postgres' ? openShared(choice) : openAccountFile(openedFile));
        } finally {
          // Only set now: while the database is being opened, the new kind would make callers think that the server is
          // lost.
          kind = next;
        }
      });
    },

    /**
     * Restores recordings that the shared database has lost, from the account's file. Returns whether there were any.
     */
    async bringBack(isLost: (id: string) => boolean, isHere: IsHere): Promise<boolean> {
      const shared = followed;
      return shared !== null && answerOf(shared, shared.bringBack(isLost, isHere)).catch(() => false);
    },

    /**
     * Resolves when the account's file has everything that the shared database has of this computer's recordings. Fails
     * if that isn't possible.
     */
    async waitForLocalCopy(path: string): Promise<void> {
      if (openedFile.path !== path || engine?.kind !== 'postgres') return;
      if (!followed) throw ownFileBehind();
      await followed.caughtUp();
    },

    async close(): Promise<void> {
      await writeLast();
      await inTurn(closeNow);
    },

    /** Saves the last changes synchronously, because the program is about to exit. */
    saveNow(): void {
      for (const file of openFiles) file.saveNow();
    },

    /** Runs one or more statements without parameters. */
    exec: (sql: string): Promise<void> => writing((open) => open.exec(sql)),

    async run(sql: string, parameters: CatalogueParameter[] = []): Promise<void> {
      const values = storedValues(parameters);
      await writing((open) => open.run(sql, values));
    },

    /** Returns the first row, or null. */
    get: async <Row = CatalogueRow>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      (await using((open) => open.get(sql, storedValues(parameters)))) as Row | null,

    all: async <Row = CatalogueRow>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      (await using((open) => open.all(sql, storedValues(parameters)))) as Row[],

    /**
     * Yields the rows of a large table in pages, in no particular order, so that other work can run in between. Each
     * row is an array of its values.
     */
    async *pages<Values>({
      values = [],
      ...read
    }: {
      table: string;
      columns: string;
      values?: CatalogueParameter[];
    }): AsyncGenerator<Values[]> {
      if (replacing) await whenReplaced();
      const open = opened();
      try {
        const pages = open.pages({ ...read, values: storedValues(values) })[Symbol.asyncIterator]();
        for (;;) {
          const page = await answerOf(open, pages.next());
          if (page.done) return;
          yield page.value as Values[];
        }
      } catch (error) {
        await replaceIfBroken(open, error);
        // Can't start again here: the caller has received some of the rows already.
        throw userError(CATALOGUE_REPLACED, 'The library database was reopened. Please try again.', error);
      }
    },

    /** Runs all statements or none of them. */
    async transaction(statements: CatalogueStatement[]): Promise<void> {
      const stored = statements.map(([sql, values = []]): [string, StoredValue[]] => [sql, storedValues(values)]);
      await writing((open) => open.transaction(stored));
    },

    kind: (): CatalogueKind => kind,

    /**
     * Increases with each opening and closing, so that a long job can tell whether its rows are still in this database.
     */
    generation: (): number => generation,

    /** Changes whenever the content may have changed. Null for a server, because other computers can write to it. */
    state: (): string | null => (kind === 'sqlite' ? `${generation}/${writes}` : null),

    async status(): Promise<CatalogueStatus> {
      const available = await dockerAvailable(docker);
      return { kind, connected: engine !== null, dockerAvailable: available };
    },

    /** Checks whether a choice would work, without touching the open database. */
    async test(choice: CatalogueChoice): Promise<CatalogueStatus> {
      const tested: CatalogueKind = choice.kind === 'postgres' ? 'postgres' : 'sqlite';
      const available = dockerAvailable(docker);
      if (tested === 'postgres') await testPostgres(requirePostgresUrl(choice.postgresUrl));
      else if (choice.sqlitePath) await mkdir(dirname(choice.sqlitePath), { recursive: true });
      return { kind: tested, connected: true, dockerAvailable: await available };
    },

    /** Copies the rows of a catalogue file into the open PostgreSQL database, or only those added after `after`. */
    async pushLocalCatalogue(path: string, after?: LastRows): Promise<PushResult> {
      if (engine?.kind !== 'postgres') {
        throw userError('CLOUD_SYNC_OFF', 'Turn on cloud sync before pushing records.');
      }
      return pushCatalogue(await readSqliteCatalogue(path, openFile, after), engine as PostgresEngine);
    },
  };
}

const catalogueClosed = () => userError('CATALOGUE_CLOSED', 'The library database is not open.');

const rescuedPath = (path: string) => `${path}.rescued`;

function removeDatabase(path: string) {
  for (const ending of ['-journal', '-wal', '-shm', '']) rmSync(path + ending, { force: true });
}

const notRescued = (error: unknown) =>
  userError(
    'CATALOGUE_NOT_RESCUED',
    'The library database is damaged, and Tavlo could not make a new one from it. Nothing was removed. Check that your disk has space, then start Tavlo again.',
    error,
  );

function damagedCatalogue(lacking: number, kept: string) {
  const isMissing =
    lacking > 0
      ? `The notes, transcripts or tags of ${lacking} of them could not be read any more`
      : 'All that could still be read of their notes, transcripts and tags has been kept';
  return userError(
    'CATALOGUE_DAMAGED',
    `The library database was damaged, and Tavlo has made a new one. All of your recordings are still there. ${isMissing}. The damaged file is kept as ${kept}.`,
  );
}
