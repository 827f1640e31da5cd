import { existsSync } from 'node:fs';
import { oneAfterAnother } from '../../core/one-after-another';
import { withTimeout } from '../../core/time-limit';
import type { CatalogueEngine, CatalogueRow, StoredValue } from './catalogue-engine';
import { columnNames } from './catalogue-migrations';
import type { PostgresEngine } from './catalogue-postgres';
import { CATALOGUE_KEYS, CATALOGUE_TABLES, type CatalogueTable, insertSql, valuesOf } from './catalogue-push';

/**
 * An account's own file and a shared database tell the same of this computer's recordings: the file follows while the
 * database is in use, and notes what changes while it is not. So nothing is missing when the user stops sharing or the
 * server is away, and what was written meanwhile goes up when it is back.
 */

const ROWS_AT_ONCE = 100;
const LAST_STEP_LIMIT_MS = 3_000;
/** Each row's last change, in order, and up to which one each database knows them. */
const NOTES = `CREATE TABLE noted_changes
  (number INTEGER PRIMARY KEY AUTOINCREMENT, table_name TEXT, row_key TEXT, UNIQUE (table_name, row_key));
CREATE TABLE shared_databases (address TEXT PRIMARY KEY, told INTEGER, is_followed INTEGER DEFAULT 0)`;
/** What knew of one database alone. */
const FORMER_NOTES = `CREATE TABLE IF NOT EXISTS unshared_changes (table_name TEXT, row_key TEXT);
INSERT INTO noted_changes (table_name, row_key) SELECT table_name, row_key FROM unshared_changes;
DROP TABLE unshared_changes`;

/** From now on the file tells which rows have changed. */
export async function noteChanges(file: CatalogueEngine): Promise<void> {
  if (await file.get("SELECT name FROM sqlite_master WHERE name = 'noted_changes'", [])) return;
  const triggers = CATALOGUE_TABLES.flatMap((table) =>
    ['INSERT', 'UPDATE', 'DELETE'].map((event) => {
      // "OR IGNORE" would count for nothing here: what the statement that is noted says of conflicts holds in triggers, too.
      const key = `${event === 'DELETE' ? 'OLD' : 'NEW'}.${CATALOGUE_KEYS[table]}`;
      const trigger = `${table}_${event.toLowerCase()}_noted`;
      return `DROP TRIGGER IF EXISTS ${trigger};
        CREATE TRIGGER ${trigger} AFTER ${event} ON ${table}
        BEGIN
          DELETE FROM noted_changes WHERE table_name = '${table}' AND row_key = ${key};
          INSERT INTO noted_changes (table_name, row_key) VALUES ('${table}', ${key});
        END`;
    }),
  );
  // All at once: a file with half of them would never get the others.
  await file.exec(['BEGIN', NOTES, FORMER_NOTES, ...triggers, 'COMMIT'].join(';\n'));
}

/** The database knows all that stands in the file by now. */
const isTold = (file: CatalogueEngine, address: string) =>
  file.run(
    'UPDATE shared_databases SET told = (SELECT COALESCE(MAX(number), 0) FROM noted_changes) WHERE address = ?',
    [address],
  );

/** Whether the file has missed nothing of what the database did. If it has, it catches up the next time it follows. */
const isInStep = (file: CatalogueEngine, address: string, value: boolean) =>
  file.run('UPDATE shared_databases SET is_followed = ? WHERE address = ?', [Number(value), address]);
export const lagsBehind = (file: CatalogueEngine, address: string) => isInStep(file, address, false);

/** Brings up what has changed in the file since it was last in step with the database. */
export async function shareChanges(file: CatalogueEngine, database: PostgresEngine, address: string): Promise<void> {
  // A new one gets what no other has been told. For the rest there is the user's own push.
  await file.run(
    'INSERT OR IGNORE INTO shared_databases (address, told) SELECT ?, COALESCE(MAX(told), 0) FROM shared_databases',
    [address],
  );
  const changes = await file.all(
    'SELECT table_name, row_key FROM noted_changes WHERE number > (SELECT told FROM shared_databases WHERE address = ?)',
    [address],
  );
  if (changes.length === 0) return;
  const columnsOf = new Map<string, string[]>();
  for (const table of CATALOGUE_TABLES) columnsOf.set(table, await columnNames(database, table));
  await database.inTransaction(async (connection) => {
    for (const { table_name, row_key } of changes as { table_name: CatalogueTable; row_key: string }[]) {
      const key = CATALOGUE_KEYS[table_name];
      const row = await file.get(`SELECT * FROM ${table_name} WHERE ${key} = ?`, [row_key]);
      if (!row) await connection.run(`DELETE FROM ${table_name} WHERE ${key} = ?`, [row_key]);
      else await connection.run(...upsert(table_name, row, columnsOf.get(table_name) ?? []));
    }
  });
  await isTold(file, address);
}

function upsert(
  table: CatalogueTable,
  row: CatalogueRow,
  known: string[],
  taken = (column: string) => `excluded.${column}`,
): [sql: string, values: StoredValue[]] {
  const columns = Object.keys(row).filter((column) => known.includes(column));
  const others = columns.filter((column) => column !== CATALOGUE_KEYS[table]);
  const onConflict = others.length ? `UPDATE SET ${others.map((column) => `${column} = ${taken(column)}`)}` : 'NOTHING';
  return [insertSql(table, columns, onConflict), valuesOf(row, columns)];
}

export type FollowingFile = ReturnType<typeof followDatabase>;

/** Keeps the file in step with a shared database that is in use. Its failures are nobody's business but the log's. */
export function followDatabase(file: CatalogueEngine, database: PostgresEngine, address: string) {
  const inTurn = oneAfterAnother();
  let hasEnded = false;
  const quietly = (work: () => Promise<unknown>) =>
    inTurn(work).catch((error) => console.warn('tavlo: the own file of the catalogue lags behind', error));

  /** Once for each database: what it knows of this computer's recordings, from when the file did not follow yet. */
  async function catchUp() {
    if (await file.get('SELECT 1 FROM shared_databases WHERE address = ? AND is_followed = 1', [address])) return;
    const isHere = (path: unknown) => typeof path === 'string' && path !== '' && existsSync(path);
    const ours = new Set<unknown>();
    for (const table of CATALOGUE_TABLES) {
      const key = CATALOGUE_KEYS[table];
      const known = await columnNames(file, table);
      const page = `SELECT * FROM ${table} WHERE ${key} > ? ORDER BY ${key} LIMIT ${ROWS_AT_ONCE}`;
      let last: unknown = '';
      while (last !== undefined && !hasEnded) {
        // In one turn, so that a change that comes meanwhile is made on top of it.
        last = await inTurn(async () => {
          const rows = await database.all(page, [last as string]);
          for (const row of rows) {
            const isOurs =
              ours.has(row.recording_id) || isHere(row.video_path) || isHere(row.folder_path) || table === 'tags';
            const isKnown = isOurs || (await file.get(`SELECT 1 FROM ${table} WHERE ${key} = ?`, [String(row[key])]));
            if (!isKnown) continue;
            ours.add(row.id);
            // The database may have got the row without the texts that only this file has.
            const unlessEmpty = (column: string) => `COALESCE(NULLIF(excluded.${column}, ''), ${table}.${column})`;
            await file.run(...upsert(table, row, known, unlessEmpty));
          }
          return rows.length < ROWS_AT_ONCE ? undefined : rows.at(-1)?.[key];
        });
      }
    }
    if (hasEnded) return;
    await isTold(file, address);
    await isInStep(file, address, true);
  }

  const caughtUp = catchUp().catch((error) => console.warn('tavlo: the own file of the catalogue lags behind', error));
  return {
    /** Settles once the file tells as much as the database. */
    caughtUp,
    /** What the database has just done. */
    repeat(statements: [sql: string, values: StoredValue[]][]) {
      void quietly(async () => {
        await file.transaction(statements).catch(async (error) => {
          await lagsBehind(file, address);
          throw error;
        });
        await isTold(file, address);
      });
    },
    async close() {
      hasEnded = true;
      // The last step may wait for a server that is gone.
      await withTimeout(
        quietly(async () => {}),
        LAST_STEP_LIMIT_MS,
      );
      await file.close();
    },
  };
}
