import type { Client, ClientConfig, CustomTypesConfig } from 'pg';
import { promiseWithTimeout } from '../../core/time-limit';
import { codeOf, isCertificateError, userError } from '../../core/user-error';
import { type CatalogueEngine, type StoredValue, singleStatements } from './catalogue-engine';
import { isSupabasePostgresUrl } from './hosted-database';

const CONNECTIONS = 4;
const CONNECT_LIMIT_MS = 10_000;
const STATEMENT_LIMIT_MS = 60_000;
const ANSWERS_WITHIN_MS = 5_000;
const CLOSE_LIMIT_MS = 1_000;
const SILENT = 'The server of the catalogue is silent.';
const READ_ONLY = 'POSTGRES_READ_ONLY';

export type PostgresEngine = CatalogueEngine & {
  /** Runs work in one transaction, on one connection. */
  inTransaction<Result>(work: (connection: PostgresConnection) => Promise<Result>): Promise<Result>;
};

type PostgresConnection = {
  /** Runs one statement and returns how many rows it changed. */
  run(sql: string, values: StoredValue[]): Promise<number>;
};

/**
 * Error codes that begin like this aren't caused by the statement itself, but by the connection, a read-only database
 * (for example after it has moved to a standby), the sign-in, an unknown database, missing rights or resources,
 * something in use, a shutdown, or the disk.
 */
const NOT_NOW = /^(08|25|28|3D|42501|53|55|57|58)/;

/** Whether the server rejects this very statement, and not everything at the moment. */
export function isStatementRejected(error: unknown): boolean {
  const { severity, code } = error as { severity?: string; code?: string };
  return severity !== undefined && !NOT_NOW.test(code ?? '');
}

/**
 * Numbers the placeholders. Statements must not have a question mark in a quoted text, because it would be replaced
 * too.
 */
function pgSql(sql: string): string {
  let number = 0;
  return sql.replace(/\?/g, () => `$${++number}`);
}

export function requirePostgresUrl(address: string | undefined): string {
  if (!address) throw userError('POSTGRES_URL_MISSING', 'A Postgres connection URL is required.');
  if (isSupabasePostgresUrl(address)) {
    throw userError(
      'POSTGRES_URL_REFUSED',
      'Supabase is for sign-in only. Use SQLite on this computer, or a local Postgres URL.',
    );
  }
  return address;
}

export async function openPostgres(
  address: string,
  limitMs = CONNECT_LIMIT_MS,
  isEncrypted = true,
): Promise<PostgresEngine> {
  const { Pool } = await import('pg');
  const pool = new Pool({ ...(await connectionConfig(address, isEncrypted)), max: CONNECTIONS });
  // A server that restarts drops the idle connections; the next statement simply opens a new one.
  pool.on('error', (error) => console.warn('tavlo: a catalogue connection was lost', error.message));

  const query = async (sql: string, values: StoredValue[]) => (await pool.query(asQuery(sql, values))).rows;

  async function close() {
    // Connections to a server that no longer responds would never close.
    const limit = new Promise<void>((resolve) => setTimeout(resolve, CLOSE_LIMIT_MS).unref());
    await Promise.race([pool.end(), limit]);
  }

  async function inTransaction<Result>(work: (connection: PostgresConnection) => Promise<Result>) {
    const client = await pool.connect();
    let failure: Error | undefined;
    const lost = (error: Error) => {
      failure = error;
    };
    client.on('error', lost);
    try {
      await client.query('BEGIN');
      const result = await work({
        run: async (sql, values) => (await client.query(asQuery(sql, values))).rowCount ?? 0,
      });
      await client.query('COMMIT');
      return result;
    } catch (error) {
      await client.query('ROLLBACK').catch(lost);
      throw error;
    } finally {
      client.off('error', lost);
      client.release(failure);
    }
  }

  try {
    await promiseWithTimeout(requireWritable(pool), limitMs, SILENT);
  } catch (error) {
    // Don't wait for this: connections to a silent server don't close either.
    void close().catch(() => {});
    if (isEncrypted && cannotEncrypt(error)) return openPostgres(address, limitMs, false);
    throw notConnected(error);
  }

  return {
    kind: 'postgres',
    async exec(sql) {
      for (const statement of singleStatements(sql)) await pool.query(statement);
    },
    async run(sql, values) {
      await query(sql, values);
    },
    async get(sql, values) {
      return (await query(sql, values))[0] ?? null;
    },
    all: query,
    async *pages({ table, columns, values = [] }) {
      const statement = asQuery(`SELECT ${columns} FROM ${table}`, values);
      const { rows } = await pool.query<StoredValue[]>({ ...statement, rowMode: 'array' });
      yield rows;
    },
    async transaction(statements) {
      await inTransaction(async (connection) => {
        for (const [sql, values] of statements) await connection.run(sql, values);
      });
    },
    inTransaction,
    // Uses a new connection, because all the open ones may be blocked.
    ask: () => promiseWithTimeout(testPostgres(address), ANSWERS_WITHIN_MS, SILENT),
    saveNow() {},
    close,
  };
}

/** Connects once, and checks that the database responds and can be written to. */
export const testPostgres = (address: string): Promise<void> => connectedTo(address, requireWritable);

async function requireWritable(server: Pick<Client, 'query'>): Promise<void> {
  const { rows } = await server.query("SELECT current_setting('transaction_read_only') AS is_read_only");
  if (rows[0]?.is_read_only === 'on') throw userError(READ_ONLY, 'This Postgres database is read-only at the moment.');
}

/** Creates a database on the server of this address, unless it exists already. */
export const ensureDatabase = (address: string, name: string): Promise<void> =>
  connectedTo(address, async (client) => {
    const { rowCount } = await client.query('SELECT 1 FROM pg_database WHERE datname = $1', [name]);
    if (!rowCount) await client.query(`CREATE DATABASE ${client.escapeIdentifier(name)}`);
  });

async function connectedTo(
  address: string,
  work: (client: Client) => Promise<void>,
  isEncrypted = true,
): Promise<void> {
  const { Client } = await import('pg');
  const client = new Client(await connectionConfig(address, isEncrypted));
  client.on('error', () => {}); // the call below fails with the same error
  try {
    await client.connect();
    await work(client);
  } catch (error) {
    if (isEncrypted && cannotEncrypt(error)) return connectedTo(address, work, false);
    throw notConnected(error);
  } finally {
    void client.end().catch(() => {});
  }
}

/** Whether the server can't encrypt, only offers outdated encryption, or has rules that refuse it. */
const cannotEncrypt = (error: unknown) => (error as Error).message.includes('SSL');

/**
 * With `isEncrypted`, the server must encrypt the connection, and may use any certificate. This is tried first, as other
 * programs do. Otherwise somebody in the same network could read all transcripts. An `sslmode` in the address counts
 * for more.
 */
async function connectionConfig(connectionString: string, isEncrypted: boolean): Promise<ClientConfig> {
  const { types } = await import('pg');
  const numeric = new Set<number>([types.builtins.INT8, types.builtins.NUMERIC]);
  const answers: CustomTypesConfig = {
    getTypeParser(type: number, format?: 'text' | 'binary') {
      // Return counts, sums and comparisons as numbers, as SQLite does, and not as texts and booleans.
      if (numeric.has(type)) return Number;
      if (type === types.builtins.BOOL) return (value: string) => (value === 't' ? 1 : 0);
      return types.getTypeParser(type, format as 'text');
    },
  };
  return {
    connectionString,
    ...(isEncrypted && { ssl: { rejectUnauthorized: false } }),
    connectionTimeoutMillis: CONNECT_LIMIT_MS,
    query_timeout: STATEMENT_LIMIT_MS,
    keepAlive: true,
    types: answers,
  };
}

function asQuery(sql: string, values: StoredValue[]) {
  let text = pgSql(sql);
  // SQLite accepts a fraction for an integer column. PostgreSQL accepts and rounds it only if it is cast.
  values.forEach((value, index) => {
    if (typeof value !== 'number' || Number.isInteger(value)) return;
    text = text.replace(new RegExp(`\\$${index + 1}(?!\\d)`), `$&::float8`);
  });
  // PostgreSQL rejects a whole row if one of its texts contains a NUL character.
  return { text, values: values.map((value) => (typeof value === 'string' ? value.replaceAll('\0', '') : value)) };
}

const UNTRUSTED =
  ' The certificate of the server is not trusted. In the address, "sslrootcert=" can name the file of its authority, and "sslmode=no-verify" takes any certificate.';

/**
 * Turns a connection failure into a message for the user. Only quotes what the server itself says: other messages can
 * contain a part of the password in the address.
 */
export function notConnected(error: unknown) {
  if (codeOf(error) === READ_ONLY) return error;
  // `localhost` stands for two addresses; when both refuse, the error itself has neither a message nor a code.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  console.warn('tavlo: PostgreSQL', cause);
  const told = cause?.severity ? ` The server says: ${cause.message}.` : '';
  const reason = isCertificateError(cause) ? UNTRUSTED : told;
  return userError('POSTGRES_FAILED', `Could not connect to Postgres.${reason}`, cause);
}
