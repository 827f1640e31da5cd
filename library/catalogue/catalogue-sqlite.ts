import { setTimeout as wait } from 'node:timers/promises';
import { codeOf } from '../../core/user-error';
import { type CatalogueEngine, type CatalogueRow, type StoredValue, sqlitePages } from './catalogue-engine';

/** While another program holds the file, everything here would stand still. */
const BUSY_MS = 50;
const ASK_AGAIN_AFTER_MS = 200;
const PATIENCE_MS = 5_000;

/** Asks again, with time for other work in between. */
async function patiently<Result>(work: () => Result): Promise<Result> {
  for (let left = PATIENCE_MS / ASK_AGAIN_AFTER_MS; ; left -= 1) {
    try {
      return work();
    } catch (error) {
      if (left <= 0 || !codeOf(error)?.startsWith('SQLITE_BUSY')) throw error;
      await wait(ASK_AGAIN_AFTER_MS);
    }
  }
}

/** The embedded engine: works on the file itself and answers at once. */
export async function openSqliteFile(path: string): Promise<CatalogueEngine> {
  const { default: Database } = await import('better-sqlite3');
  const database = new Database(path, { timeout: BUSY_MS });

  const prepared = (sql: string, values: StoredValue[]) => {
    const statement = database.prepare(sql);
    // Numbers arrive as floating point otherwise, and a text column would keep 5 as "5.0".
    const bound = values.map((value) => (Number.isSafeInteger(value) ? BigInt(value as number) : value));
    return { statement, bound };
  };
  const run = (sql: string, values: StoredValue[]) => {
    const { statement, bound } = prepared(sql, values);
    if (statement.reader) statement.all(...bound);
    else statement.run(...bound);
  };

  return {
    kind: 'sqlite',
    exec: (sql) => patiently(() => void database.exec(sql)),
    run: (sql, values) => patiently(() => run(sql, values)),
    get: (sql, values) =>
      patiently(() => {
        const { statement, bound } = prepared(sql, values);
        return (statement.get(...bound) as CatalogueRow | undefined) ?? null;
      }),
    all: (sql, values) =>
      patiently(() => {
        const { statement, bound } = prepared(sql, values);
        return statement.all(...bound) as CatalogueRow[];
      }),
    pages: (read) =>
      sqlitePages(read, (sql) => {
        const statement = database.prepare(sql).raw();
        return (values) => statement.all(...values) as StoredValue[][];
      }),
    transaction: (statements) =>
      patiently(
        database.transaction(() => {
          for (const [sql, values] of statements) run(sql, values);
        }),
      ),
    saveNow() {},
    async close() {
      database.close();
    },
  };
}
