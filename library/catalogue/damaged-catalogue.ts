import { existsSync, renameSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { PRESERVED_SUFFIX } from '../../core/state-file';
import type { CatalogueEngine, CatalogueRow, StoredValue } from './catalogue-engine';
import { columnNames } from './catalogue-migrations';
import { CATALOGUE_KEYS, CATALOGUE_TABLES, insertSql } from './catalogue-push';

const ROWS_AT_ONCE = 100;
/** Where damage hides how many rows there are. */
const MOST_ROWS = 100_000;

/** Both engines say the same, and only one of them with a code. */
export const isDamaged = (error: unknown) =>
  /file is not a database|database disk image is malformed/.test(error instanceof Error ? error.message : '');

/**
 * Gives a damaged file another name, its own each time: it may be the only one with the user's notes. The journals go
 * first, for beside a new database they would destroy it.
 */
export function setAside(path: string): string {
  let suffix = PRESERVED_SUFFIX;
  for (let number = 2; existsSync(path + suffix); number += 1) suffix = `${PRESERVED_SUFFIX}-${number}`;
  for (const ending of ['-journal', '-wal', '-shm', '']) {
    if (existsSync(path + ending)) renameSync(path + ending, path + ending + suffix);
  }
  return path + suffix;
}

/** Copies what a damaged file still tells, row by row. Answers how many rows of recordings and meetings lack something. */
export async function rescueRows(damaged: CatalogueEngine, whole: CatalogueEngine): Promise<number> {
  let lacking = 0;
  const lost = new Set<string>();
  for (const table of CATALOGUE_TABLES) {
    const known = await columnNames(whole, table);
    const columns = (await columnNames(damaged, table).catch(() => [])).filter((name) => known.includes(name));
    if (columns.length === 0) continue;
    for await (const { row, isWhole } of readableRows(damaged, table, columns)) {
      const present = columns.filter((name) => row[name] !== undefined);
      if (!isWhole && ['recordings', 'meetings'].includes(table)) lacking += 1;
      if (row[CATALOGUE_KEYS[table]] === undefined) continue;
      if (!isWhole) lost.add(`${table} ${row[CATALOGUE_KEYS[table]]}`);
      // What lacks its key, or says the same twice, is of no use.
      await whole
        .run(
          insertSql(table, present),
          present.map((name) => row[name] as StoredValue),
        )
        .catch(() => {});
    }
  }
  // None of this is news for a shared database, which may know more than what could be read here.
  await whole.run('DELETE FROM unshared_changes', []);
  const notes = await damaged.all('SELECT table_name, row_key FROM unshared_changes', []).catch(() => []);
  for (const { table_name, row_key } of notes) {
    if (lost.has(`${table_name} ${row_key}`)) continue;
    await whole.run('INSERT INTO unshared_changes VALUES (?, ?)', [String(table_name), String(row_key)]);
  }
  return lacking;
}

async function* readableRows(damaged: CatalogueEngine, table: string, columns: string[]) {
  const select = `SELECT rowid AS rowid, ${columns} FROM ${table} WHERE rowid`;
  const counted = await damaged.get(`SELECT max(rowid) AS last FROM ${table}`, []).catch(() => null);
  const end = counted ? Number(counted.last ?? 0) : MOST_ROWS;
  for (let last = 0; last < end; ) {
    await nextTurn();
    const rows = await damaged.all(`${select} > ? ORDER BY rowid LIMIT ${ROWS_AT_ONCE}`, [last]).catch(() => null);
    if (rows?.length === 0) return;
    for (const row of rows ?? []) yield { row, isWhole: true };
    if (rows) {
      last = Number(rows.at(-1)?.rowid);
      continue;
    }
    for (const until = Math.min(end, last + ROWS_AT_ONCE); last < until; ) {
      last += 1;
      const row = await damaged.get(`${select} = ?`, [last]).catch(() => undefined);
      if (row) yield { row, isWhole: true };
      else if (row === undefined) {
        const rest = await readableColumns(damaged, table, columns, last);
        // Where nobody can tell how many there are, most of these numbers never had a row.
        if (counted || Object.keys(rest).length > 0) yield { row: rest, isWhole: false };
      }
    }
  }
}

/** Mostly a long text is damaged, and title and tags are not. */
async function readableColumns(damaged: CatalogueEngine, table: string, columns: string[], rowid: number) {
  const row: CatalogueRow = {};
  for (const column of columns) {
    const found = await damaged.get(`SELECT ${column} FROM ${table} WHERE rowid = ?`, [rowid]).catch(() => null);
    if (found) row[column] = found[column];
  }
  return row;
}
