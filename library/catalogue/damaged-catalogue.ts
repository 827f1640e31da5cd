import { existsSync, renameSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { PRESERVED_SUFFIX } from '../../core/state-file';
import type { CatalogueEngine, CatalogueRow, StoredValue } from './catalogue-engine';
import { columnNames } from './catalogue-migrations';
import { CATALOGUE_KEYS, CATALOGUE_TABLES, type CatalogueTable, insertSql } from './catalogue-push';

const ROWS_AT_ONCE = 100;
/** How many rows to try if the damage hides how many there are. */
const MOST_ROWS = 100_000;
/** After this many missing rows in succession, hardly any more will follow. */
const MOST_MISSING = 5_000;

type Statement = [sql: string, values: StoredValue[]];

/** Compares the messages, because only one of the two engines has an error code. */
export const isDamaged = (error: unknown) =>
  /file is not a database|database disk image is malformed/.test(error instanceof Error ? error.message : '');

const breaksRule = (error: unknown) => error instanceof Error && error.message.includes('constraint failed');

/**
 * Renames a damaged file. It gets a new name each time, because it may be the only file with the user's notes. Its
 * journals are renamed first: they would destroy a new database beside them.
 */
export function setAside(path: string): string {
  let suffix = PRESERVED_SUFFIX;
  for (let number = 2; existsSync(path + suffix); number += 1) suffix = `${PRESERVED_SUFFIX}-${number}`;
  for (const ending of ['-journal', '-wal', '-shm', '']) {
    if (existsSync(path + ending)) renameSync(path + ending, path + ending + suffix);
  }
  return path + suffix;
}

/** Copies all readable rows of a damaged file. Returns how many recordings and meetings have lost something. */
export async function rescueRows(damaged: CatalogueEngine, whole: CatalogueEngine): Promise<number> {
  let lacking = 0;
  const lost: [table: string, key: string][] = [];
  let found: Statement[] = [];
  const store = async () => {
    const statements = found;
    found = [];
    // Skip rows that break a constraint, such as duplicates, so that the others are still copied. Throw any other
    // error: a full disk, for example, would cost all rows.
    const passOver = (error: unknown) => {
      if (!breaksRule(error)) throw error;
    };
    await whole.transaction(statements).catch(async (error) => {
      passOver(error);
      for (const [sql, values] of statements) await whole.run(sql, values).catch(passOver);
    });
  };
  for (const table of CATALOGUE_TABLES) {
    const known = await columnNames(whole, table);
    const columns = (await columnNames(damaged, table).catch(() => [])).filter((name) => known.includes(name));
    if (columns.length === 0) continue;
    for await (const { row, isWhole } of readableRows(damaged, table, columns)) {
      const present = columns.filter((name) => row[name] !== undefined);
      if (!isWhole && ['recordings', 'meetings'].includes(table)) lacking += 1;
      if (row[CATALOGUE_KEYS[table]] === undefined) continue;
      if (!isWhole) lost.push([table, String(row[CATALOGUE_KEYS[table]])]);
      found.push([insertSql(table, present), present.map((name) => row[name] as StoredValue)]);
      if (found.length === ROWS_AT_ONCE) await store();
    }
  }
  await store();
  await takeNotes(damaged, whole, lost);
  return lacking;
}

/**
 * Copies the list of changes that shared databases haven't received yet, but without the rows that couldn't be read in
 * full. A shared database may still have those, and must not lose them.
 */
async function takeNotes(damaged: CatalogueEngine, whole: CatalogueEngine, lost: [table: string, key: string][]) {
  const read = async () => [
    await damaged.all('SELECT name, told FROM known_databases', []),
    await damaged.all('SELECT number, table_name, row_key, part FROM row_changes', []),
  ];
  const [databases = [], notes = []] = await read().catch(() => []);
  await whole.transaction([
    ['DELETE FROM row_changes', []],
    ...databases.map(
      ({ name, told }): Statement => [
        'INSERT INTO known_databases (name, told, seen) VALUES (?, ?, 0)',
        [String(name), Number(told)],
      ],
    ),
    ...notes.map(
      ({ number, table_name, row_key, part }): Statement => [
        'INSERT INTO row_changes VALUES (?, ?, ?, ?)',
        [Number(number), String(table_name), String(row_key), String(part)],
      ],
    ),
    // Deleted only after all were inserted, so that later changes still get higher numbers.
    ...lost.map((row): Statement => ['DELETE FROM row_changes WHERE table_name = ? AND row_key = ?', row]),
    // A missing row may be lost and not deleted, so don't delete it in shared databases.
    ...CATALOGUE_TABLES.map(
      (table): Statement => [
        `DELETE FROM row_changes WHERE table_name = ? AND row_key NOT IN (SELECT ${CATALOGUE_KEYS[table]} FROM ${table})`,
        [table],
      ],
    ),
  ]);
}

async function* readableRows(damaged: CatalogueEngine, table: CatalogueTable, columns: string[]) {
  const { numbers, areRows } = await rowNumbers(damaged, table);
  let missing = 0;
  for (const [index, number] of numbers.entries()) {
    if (index % ROWS_AT_ONCE === 0) await nextTurn();
    const read = (what: string) =>
      damaged.get(`SELECT ${what} FROM ${table} WHERE rowid = ?`, [number]).catch(() => undefined);
    const row = await read(String(columns));
    missing = row ? 0 : missing + 1;
    if (row) yield { row, isWhole: true };
    else if (row === undefined) {
      const rest: CatalogueRow = {};
      // Usually only a long text is damaged, and title and tags can be read one by one. If the key can't be read, the
      // whole row is lost.
      if (await read(CATALOGUE_KEYS[table])) {
        missing = 0;
        for (const column of columns) Object.assign(rest, await read(column));
      }
      if (areRows || missing === 0) yield { row: rest, isWhole: false };
    }
    if (!areRows && missing === MOST_MISSING) return;
  }
}

/**
 * Finds the numbers of a table's rows. The index of its keys has them too, and it is stored elsewhere in the file, so
 * it may be undamaged.
 */
async function rowNumbers(damaged: CatalogueEngine, table: CatalogueTable) {
  const byKey = `SELECT rowid AS number FROM ${table} ORDER BY ${CATALOGUE_KEYS[table]}`;
  const indexed = await damaged.all(byKey, []).catch(() => null);
  if (indexed) return { numbers: indexed.map(({ number }) => Number(number)).sort((a, b) => a - b), areRows: true };
  const counted = await damaged.get(`SELECT max(rowid) AS last FROM ${table}`, []).catch(() => null);
  const length = counted ? Number(counted.last ?? 0) : MOST_ROWS;
  return { numbers: Array.from({ length }, (_, index) => index + 1), areRows: counted !== null };
}
