import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { moduleFolder, resourcesFolder } from '../../core/folders';
import type { RequestHandlers } from '../../core/operation';
import { readJsonRecord } from '../../core/state-file';
import { userError } from '../../core/user-error';
import type { LibraryPlace } from '../folders';
import type { libraryOperations } from '../operations';
import { isInLibrary } from '../recording-file';
import type { Catalogue } from './catalogue';
import { ensureDatabase, requirePostgresUrl, testPostgres } from './catalogue-postgres';
import type { LastRows } from './catalogue-push';
import { startContainers } from './docker';
import { isSupabasePostgresUrl } from './hosted-database';
import { readSchemaSql } from './schema-path';

/** A database container accepts connections only a few seconds after it was started. */
const SERVER_START_LIMIT_MS = 30_000;
const RETRY_AFTER_MS = 500;
/** How long startup and a change of account wait for the server. Until it answers, the account's own file is used. */
const SERVER_SOON_MS = 2_000;
/** PostgreSQL cuts off the names of databases after this many characters. */
const LONGEST_NAME = 63;

type Outside = {
  catalogue: Catalogue;
  /** Read at each use, because a save replaces the settings. */
  settings: () => { database: string; postgresUrl: string } & LibraryPlace;
  /** The catalogue file of the bound account. */
  sqlitePath: () => string;
  schemaSql?: () => string;
  environment?: Record<string, string | undefined>;
};

export type CatalogueConnection = ReturnType<typeof createCatalogueConnection>;

/** Chooses the catalogue's database: the one from the settings, or the account's own file if that one fails. */
export function createCatalogueConnection({ catalogue, settings, sqlitePath, ...given }: Outside) {
  const { schemaSql = () => readSchemaSql(resourcesFolder, moduleFolder), environment = process.env } = given;
  const serverAddress = () => settings().postgresUrl || envCatalogueUrl(environment);
  let returning: Promise<boolean> | null = null;

  const openOwnFile = () => catalogue.open({ kind: 'sqlite', sqlitePath: sqlitePath(), schemaSql: schemaSql() });

  /**
   * Earlier versions noted beside the account's file which rows were added while it stood in for the server. Sends
   * those rows to the server and deletes the notes.
   */
  async function endStandIn() {
    const notes = `${sqlitePath()}.stands-in.json`;
    const last = readJsonRecord(notes) as LastRows | null;
    if (last && catalogue.kind() === 'postgres') await catalogue.pushLocalCatalogue(sqlitePath(), last);
    await rm(notes, { force: true });
  }

  const isFallbackOpen = () =>
    settings().database === 'postgres' && serverAddress() !== '' && catalogue.kind() === 'sqlite';

  async function openChosen(serverLimitMs?: number): Promise<{ failure: unknown } | null> {
    const postgresUrl = serverAddress();
    if (settings().database !== 'postgres' || !postgresUrl) {
      // First brings the account's file up to date with the shared database, which stays in use if that fails.
      await catalogue.waitForLocalCopy(sqlitePath());
      await openOwnFile();
      await endStandIn();
      return null;
    }
    try {
      await catalogue.open({
        kind: 'postgres',
        postgresUrl,
        sqlitePath: sqlitePath(),
        schemaSql: schemaSql(),
        isOurs: (row) => isInLibrary(settings(), row),
        serverLimitMs,
      });
      await endStandIn().catch((error) => console.warn('tavlo: rows still wait for the database', error));
      return null;
    } catch (failure) {
      await openOwnFile();
      return { failure };
    }
  }

  return {
    /**
     * Fails if Tavlo can't switch to the chosen database. Called before the choice is saved, so that the next startup
     * doesn't depend on one that can't be used.
     */
    requireUsable: (next: { database: string; postgresUrl: string }): Promise<unknown> =>
      next.database === 'postgres'
        ? catalogue.test({ kind: 'postgres', postgresUrl: next.postgresUrl })
        : catalogue.waitForLocalCopy(sqlitePath()),

    /** Whether the account's file is open only because the server is away. The server may have more rows. */
    isFallbackOpen,

    /**
     * Opens the configured database, or the account's file if that fails. Returns the failure of the configured
     * database, or null. Throws only if neither opens.
     */
    openCatalogue: () => openChosen(SERVER_SOON_MS),

    /** For requests: throws if the configured database doesn't open, even though the account's file is used instead. */
    async connectDatabase(): Promise<void> {
      const problem = await openChosen();
      if (problem) throw problem.failure;
    },

    /**
     * Reconnects to a server that was away, and returns whether that worked. While the server is connected, copies what
     * other computers have written into the account's own file. That file is the only copy left if the server goes away
     * or another computer deletes the rows.
     */
    async returnToServer(): Promise<boolean> {
      if (!isFallbackOpen()) {
        // The user only has to know about a failure when they stop using the server.
        await catalogue.waitForLocalCopy(sqlitePath()).catch(() => {});
        return false;
      }
      returning ??= (async () => {
        const isThere = await testPostgres(serverAddress()).then(
          () => true,
          () => false,
        );
        return isThere && isFallbackOpen() && !(await openChosen());
      })().finally(() => {
        returning = null;
      });
      return returning;
    },
  };
}

/** The message in the box "Catalogue" when the account's file had to replace the configured database. */
export function catalogueFailureText(failure: unknown): string {
  if (failure instanceof Error) return failure.message;
  return 'Could not open the database. Using a local SQLite file for this session.';
}

export function envCatalogueUrl(environment: Record<string, string | undefined> = process.env): string {
  const address = environment.DATABASE_URL ?? '';
  return isSupabasePostgresUrl(address) ? '' : address;
}

function composeFile(resources = resourcesFolder, application = moduleFolder): string {
  const packaged = join(resources, 'docker-compose.yml');
  return existsSync(packaged) ? packaged : join(application, 'docker-compose.yml');
}

export function catalogueRequests({
  catalogue,
  connection,
  settings,
  sqlitePath,
  accountId,
  docker,
  containerHost = '127.0.0.1:5432',
}: Pick<Outside, 'catalogue' | 'settings' | 'sqlitePath'> & {
  connection: Pick<CatalogueConnection, 'connectDatabase'>;
  /** The id of the account whose files are in use. */
  accountId: () => string;
  docker?: string;
  /** Where the database in the container accepts connections. */
  containerHost?: string;
}) {
  async function whenReady(ask: () => Promise<unknown>) {
    const end = Date.now() + SERVER_START_LIMIT_MS;
    while (true) {
      try {
        return await ask();
      } catch (error) {
        if (!isStillStarting(error) || Date.now() > end) throw error;
        await wait(RETRY_AFTER_MS);
      }
    }
  }

  return {
    dbStatus: catalogue.status,

    testDatabase: (patch) =>
      catalogue.test({
        kind: patch?.kind ?? settings().database,
        postgresUrl: patch?.postgresUrl ?? settings().postgresUrl,
        sqlitePath: sqlitePath(),
      }),

    async startDatabase() {
      const { database, postgresUrl } = settings();
      const usesPostgres = database === 'postgres';
      const name = `tavlo_${accountId()}`.slice(0, LONGEST_NAME);
      const password = await startContainers(composeFile(), usesPostgres ? 'postgres' : null, docker);
      const server = `postgresql://tavlo:${password}@${containerHost}/`;
      // Earlier versions gave all accounts of the computer one database. Accounts that have it saved keep it.
      const isFormer = postgresUrl.endsWith(`@${containerHost}/tavlo`);
      if (!isFormer) await whenReady(() => ensureDatabase(`${server}tavlo`, name));
      if (usesPostgres) {
        await whenReady(() => testPostgres(requirePostgresUrl(postgresUrl)));
        await connection.connectDatabase();
      }
      return { ...(await catalogue.status()), localUrl: server + (isFormer ? 'tavlo' : name) };
    },

    async pushCatalogue() {
      if (settings().database !== 'postgres') {
        throw userError('CLOUD_SYNC_OFF', 'Turn on cloud sync before pushing records.');
      }
      return catalogue.pushLocalCatalogue(sqlitePath());
    },
  } satisfies RequestHandlers<typeof libraryOperations>;
}

/** Whether nothing is listening yet, the connection was dropped, or the server says that it is starting. */
function isStillStarting(error: unknown): boolean {
  const { cause } = error as { cause?: { code?: unknown } };
  return (
    ['ECONNREFUSED', 'ECONNRESET', 'ENOENT', '57P03'].includes(String(cause?.code)) || /terminated/.test(String(cause))
  );
}
