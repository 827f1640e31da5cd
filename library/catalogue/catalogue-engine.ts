import { setImmediate as nextTurn } from 'node:timers/promises';

/** What the catalogue needs of a database. SQL uses `?` placeholders and must run on SQLite and PostgreSQL alike. */

export type CatalogueKind = 'sqlite' | 'postgres';
export type CatalogueRow = Record<string, unknown>;
export type CatalogueParameter = string | number | boolean | null | undefined;
export type CatalogueStatement = [sql: string, parameters?: CatalogueParameter[]];

export type StoredValue = string | number | null;

/** A whole table: the columns, which may be computed with `values`, separated by commas. */
type TableRead = { table: string; columns: string; values?: StoredValue[] };

export type CatalogueEngine = {
  readonly kind: CatalogueKind;
  exec(sql: string): Promise<void>;
  run(sql: string, values: StoredValue[]): Promise<void>;
  get(sql: string, values: StoredValue[]): Promise<CatalogueRow | null>;
  all(sql: string, values: StoredValue[]): Promise<CatalogueRow[]>;
  /** The rows of a table in no order, some at a time; each is the list of its values. */
  pages(read: TableRead): AsyncIterable<StoredValue[][]>;
  /** All of them or none, on one connection. */
  transaction(statements: [sql: string, values: StoredValue[]][]): Promise<void>;
  /** Fails when the server answers nobody. */
  ask?(): Promise<void>;
  /** The program is about to exit and waits for nothing any more. */
  saveNow(): void;
  /** Fails when the disk doesn't take what was written last; it is closed then, too. */
  close(): Promise<void>;
};

/** The engines differ in what they take for true, false, a missing value and a number that is none. */
export function storedValues(parameters: CatalogueParameter[]): StoredValue[] {
  return parameters.map((value) => {
    if (typeof value === 'boolean') return value ? 1 : 0;
    if (typeof value === 'number' && !Number.isFinite(value)) return null;
    return value ?? null;
  });
}

/** The single statements of a text: neither the in-memory engine nor PostgreSQL takes several with parameters. */
export function singleStatements(sql: string): string[] {
  return sql
    .split(';')
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '');
}

const ROWS_AT_ONCE = 100;

/** SQLite answers at once: in one piece a large table would keep everything else waiting, a running capture too. */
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
