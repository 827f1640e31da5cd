import { existsSync, renameSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { moduleFolder, resourcesFolder } from '../../core/folders';
import { oneAfterAnother } from '../../core/one-after-another';
import { redactSensitiveUrl } from '../../core/redact-url';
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
  isRefused,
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
  /** Anything but `postgres` means the SQLite file. */
  kind?: string;
  sqlitePath?: string;
  postgresUrl?: string;
};

type Opening = CatalogueChoice & {
  schemaSql: string;
  /** Whether a row of a shared database is a recording or meeting of the account whose file this is. */
  isOurs?: (row: CatalogueRow) => boolean;
  /** How long to wait for the server of a shared database; as long as it may need unless given. */
  serverLimitMs?: number;
};

/** The code of a read that another database has come in the middle of: it can begin anew. */
export const CATALOGUE_REPLACED = 'CATALOGUE_REPLACED';

type Outside = {
  openEmbedded: (path: string) => Promise<CatalogueEngine>;
  /** Where the in-memory engine's compiled module may lie. */
  engineFolders: string[];
  docker: string;
  /** Hears that a file was damaged, and what is left of it. */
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
  /** The open database, if it is a shared one with an account's file in step. */
  let followed: FollowedDatabase | null = null;
  /** Until they are closed: the last one may still be at it. */
  const openFiles = new Set<CatalogueEngine>();
  /** The file that is or was the catalogue. */
  let openedFile = { path: '', schemaSql: '' };
  /** Damaged, and there was no room for a new one: it serves with what it still tells until it is opened again. */
  let unrescued: CatalogueEngine | null = null;
  let kind: CatalogueKind = 'sqlite';
  let generation = 0;
  let writes = 0;
  /** Openings and closings wait for each other; two at once would leave one database open for ever. */
  const inTurn = oneAfterAnother();
  const unwritten = new Set<Promise<void>>();
  /** Each ends the wait for an answer of a server. */
  const giveUps = new Set<(error: Error) => void>();
  /** Settles when the database is open that takes the place of another. */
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
      // Else a power cut takes back what was saved in the seconds before it.
      await file.exec('PRAGMA synchronous = EXTRA');
      await migrate(file, schemaSql);
      await noteChanges(file);
      return file;
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  /** Only a whole one takes the place of a damaged file: half a catalogue would pass for all that there is. */
  async function rescue(file: typeof openedFile, rescued: string): Promise<number> {
    const whole = await openMigrated({ ...file, path: rescued });
    try {
      const damaged = await openFile(file.path);
      return await rescueRows(damaged, whole).finally(() => damaged.close());
    } finally {
      await whole.close();
    }
  }

  /** What a damaged file still tells goes into a new one: it would keep the program from ever starting again. */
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

  /** The program runs already: a file that no new one can be made of serves on. */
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
    // The program ended between the two steps of a rescue.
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
      // Which database it is stands in the file; how to sign in there need not.
      followed = await followDatabase(own, database, redactSensitiveUrl(address), isOurs);
      return followed;
    } catch (error) {
      await own.close();
      throw error;
    }
  }

  /** Whoever asks meanwhile waits for the new one. */
  async function replace(open: () => Promise<void>): Promise<void> {
    const turn = inTurn(open);
    const end = turn.catch(() => {});
    replacing = end;
    await turn.finally(() => {
      if (replacing === end) replacing = null;
    });
  }

  /**
   * A damaged file and a lost server show only when somebody comes upon them. A new file takes the place of the one, the
   * account's own file that of the other.
   */
  async function replaceIfBroken(open: CatalogueEngine, error: unknown) {
    const isLost = open.kind === 'postgres' && openedFile.path !== '' && !isRefused(error);
    const isReplaceable = open.kind === 'sqlite' && open !== unrescued && isDamaged(error);
    if (!isLost && !isReplaceable) throw error;
    await replace(async () => {
      // Many come upon it at once.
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
      // Where that one did not open, the account's own file is on its way by then.
      await nextTurn();
    }
    if (openedFile.path !== path) throw catalogueClosed();
  }

  /**
   * A server can be silent for hours, as when the computer has left its network. One that only takes long still answers
   * another question.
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
    // Another one must open all the same.
    await closing?.close().catch((error) => console.error('tavlo: the catalogue lacks what was written last', error));
  }

  function opened(): CatalogueEngine {
    if (engine) return engine;
    throw catalogueClosed();
  }

  /** Counted before and after, so that nobody takes an answer from in between for the newest. */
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

  /** What a silent server has not taken goes into the account's own file, and up another time. */
  async function writeLast() {
    const written = Promise.allSettled(unwritten);
    if (await withTimeout(written, LAST_WRITES_MS)) return;
    for (const giveUp of giveUps) giveUp(new Error('The program ends, and the server of the catalogue is silent.'));
    await written;
  }

  return {
    /** Closes what is open and opens another database, brought to the present schema. */
    open(choice: Opening): Promise<void> {
      return replace(async () => {
        await closeNow();
        openedFile = { path: choice.sqlitePath ?? '', schemaSql: choice.schemaSql };
        const next = choice.kind === 'postgres' ? 'postgres' : 'sqlite';
        try {
          engine = await (next === 'postgres' ? openShared(choice) : openAccountFile(openedFile));
        } finally {
          // Until then whoever finds nothing open must not take it for a lost server.
          kind = next;
        }
      });
    },

    /** Brings up again what the file knows of recordings that the shared database has lost. Answers whether there were any. */
    async bringBack(isLost: (id: string) => boolean, isHere: IsHere): Promise<boolean> {
      const shared = followed;
      return shared !== null && answerOf(shared, shared.bringBack(isLost, isHere)).catch(() => false);
    },

    /** Settles once that file tells as much of this computer's recordings as the shared database, and fails if it can't. */
    async ownFileCaughtUp(path: string): Promise<void> {
      if (openedFile.path !== path || engine?.kind !== 'postgres') return;
      if (!followed) throw ownFileBehind();
      await followed.caughtUp();
    },

    async close(): Promise<void> {
      await writeLast();
      await inTurn(closeNow);
    },

    /** Saves what still waits to be written, without waiting for anything: the program is about to exit. */
    saveNow(): void {
      for (const file of openFiles) file.saveNow();
    },

    /** One or more statements without parameters. */
    exec: (sql: string): Promise<void> => writing((open) => open.exec(sql)),

    async run(sql: string, parameters: CatalogueParameter[] = []): Promise<void> {
      const values = storedValues(parameters);
      await writing((open) => open.run(sql, values));
    },

    /** The first row, or null. */
    get: async <Row = CatalogueRow>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row | null> =>
      (await using((open) => open.get(sql, storedValues(parameters)))) as Row | null,

    all: async <Row = CatalogueRow>(sql: string, parameters: CatalogueParameter[] = []): Promise<Row[]> =>
      (await using((open) => open.all(sql, storedValues(parameters)))) as Row[],

    /**
     * The rows of a large table in no order, some at a time, so that other work has its turn in between. Each row is
     * the list of its values.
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
        // Some rows have gone out already.
        throw userError(CATALOGUE_REPLACED, 'The library database was opened anew. Please try again.', error);
      }
    },

    /** All statements or none of them. */
    async transaction(statements: CatalogueStatement[]): Promise<void> {
      const stored = statements.map(([sql, values = []]): [string, StoredValue[]] => [sql, storedValues(values)]);
      await writing((open) => open.transaction(stored));
    },

    kind: (): CatalogueKind => kind,

    /** Raised by every opening and closing, so that a long job can tell whether its rows are still in this database. */
    generation: (): number => generation,

    /** The same as long as the content is; null for a server, to which other computers can write. */
    state: (): string | null => (kind === 'sqlite' ? `${generation}/${writes}` : null),

    async status(): Promise<CatalogueStatus> {
      const available = await dockerAvailable(docker);
      return { kind, connected: engine !== null, dockerAvailable: available };
    },

    /** Whether a choice would work. The open database is left alone. */
    async test(choice: CatalogueChoice): Promise<CatalogueStatus> {
      const tested: CatalogueKind = choice.kind === 'postgres' ? 'postgres' : 'sqlite';
      const available = dockerAvailable(docker);
      if (tested === 'postgres') await testPostgres(requirePostgresUrl(choice.postgresUrl));
      else if (choice.sqlitePath) await mkdir(dirname(choice.sqlitePath), { recursive: true });
      return { kind: tested, connected: true, dockerAvailable: await available };
    },

    /** Copies the rows of a catalogue file, or the later ones, up into the open PostgreSQL database. */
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
    'The library database is damaged, and Tavlo could not make a new one of it. Nothing was removed. Check that your disk has space, then start Tavlo again.',
    error,
  );

function damagedCatalogue(lacking: number, kept: string) {
  const isMissing =
    lacking > 0
      ? `The notes, transcripts or tags of ${lacking} of them could not be read any more`
      : 'All that could still be read of their notes, transcripts and tags has been kept';
  return userError(
    'CATALOGUE_DAMAGED',
    `The library database was damaged, and Tavlo has made a new one. Your recordings are all there. ${isMissing}. The damaged file is kept as ${kept}.`,
  );
}
