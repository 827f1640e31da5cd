import { type CatalogueEngine, type CatalogueRow, type StoredValue, sqlitePages } from './catalogue-engine';

/** The embedded engine: works on the file itself and answers at once. */
export async function openSqliteFile(path: string): Promise<CatalogueEngine> {
  const { default: Database } = await import('better-sqlite3');
  const database = new Database(path);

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
    async exec(sql) {
      database.exec(sql);
    },
    async run(sql, values) {
      run(sql, values);
    },
    async get(sql, values) {
      const { statement, bound } = prepared(sql, values);
      return (statement.get(...bound) as CatalogueRow | undefined) ?? null;
    },
    async all(sql, values) {
      const { statement, bound } = prepared(sql, values);
      return statement.all(...bound) as CatalogueRow[];
    },
    pages: (read) =>
      sqlitePages(read, (sql) => {
        const statement = database.prepare(sql).raw();
        return (values) => statement.all(...values) as StoredValue[][];
      }),
    async transaction(statements) {
      database.transaction(() => {
        for (const [sql, values] of statements) run(sql, values);
      })();
    },
    saveNow() {},
    async close() {
      database.close();
    },
  };
}
