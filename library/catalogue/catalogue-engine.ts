import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * What the catalogue needs from a database. Statements use `?` placeholders and must run on both SQLite and PostgreSQL.
 */

export type CatalogueKind = 'sqlite' | 'postgres';
export type CatalogueRow = Record<string, unknown>;
export type CatalogueParameter = string | number | boolean | null | undefined;
export type CatalogueStatement = [sql: string, parameters?: CatalogueParameter[]];

export type StoredValue = string | number | null;

/** Reads a whole table. `columns` is separated by commas and may contain expressions with placeholders for `values`. */
type TableRead = { table: string; columns: string; values?: StoredValue[] };

export type CatalogueEngine = {
  readonly kind: CatalogueKind;
  exec(sql: string): Promise<void>;
  run(sql: string, values: StoredValue[]): Promise<void>;
  get(sql: string, values: StoredValue[]): Promise<CatalogueRow | null>;
  all(sql: string, values: StoredValue[]): Promise<CatalogueRow[]>;
  /** Yields the rows of a table in pages, in no particular order. Each row is an array of its values. */
  pages(read: TableRead): AsyncIterable<StoredValue[][]>;
  /** Runs all statements or none of them, on one connection. */
  transaction(statements: [sql: string, values: StoredValue[]][]): Promise<void>;
  /** Fails if the server doesn't respond at all. */
  ask?(): Promise<void>;
  /** Saves synchronously, because the program is about to exit. */
  saveNow(): void;
  /** Fails if the last changes can't be written to the disk. The database is closed even then. */
  close(): Promise<void>;
};

/** Converts the values on which the engines disagree: true, false, undefined, and numbers that aren't finite. */
export function storedValues(parameters: CatalogueParameter[]): StoredValue[] {
  return parameters.map((value) => {
    if (typeof value === 'boolean') return value ? 1 : 0;
    if (typeof value === 'number' && !Number.isFinite(value)) return null;
    return value ?? null;
  });
}

/**
 * Splits a text into single statements: neither the in-memory engine nor PostgreSQL accepts several with parameters.
 */
export function singleStatements(sql: string): string[] {
  return sql
    .split(';')
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '');
}

const ROWS_AT_ONCE = 100;

/** SQLite is synchronous: reading a large table in one go would block everything else, even a running capture. */
export async function* sqlitePages(
  { table, columns, values = [] }: TableRead,
  prepare: (sql: string) => (values: StoredValue[]) => StoredValue[][],
): AsyncGenerator<StoredValue[][]> {
  const rowsFrom = prepare(
    `SELECT ${columns}, rowid FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`,
  );
  let last: StoredValue | undefined = 0;
  while (last !== undefined) {
    const rows = rowsFrom([...values, last]);
    yield rows;
    last = rows.length < ROWS_AT_ONCE ? undefined : rows.at(-1)?.at(-1);
    await nextTurn();
  }
}
