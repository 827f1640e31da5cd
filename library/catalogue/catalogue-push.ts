import { existsSync } from 'node:fs';
import type { CatalogueEngine, CatalogueRow, StoredValue } from './catalogue-engine';
import { columnNames } from './catalogue-migrations';
import type { PostgresEngine } from './catalogue-postgres';

/** The tables that a push copies, in this order. */
export const CATALOGUE_TABLES = [
  'recordings',
  'meetings',
  'tags',
  'annotations',
  'slack_shares',
  'teams_shares',
  'recording_shares',
  'share_links',
] as const;

export type CatalogueTable = (typeof CATALOGUE_TABLES)[number];

export const CATALOGUE_KEYS: Record<CatalogueTable, string> = {
  recordings: 'id',
  meetings: 'id',
  tags: 'name',
  annotations: 'id',
  slack_shares: 'id',
  teams_shares: 'id',
  recording_shares: 'id',
  share_links: 'id',
};

type CatalogueContent = Record<CatalogueTable, CatalogueRow[]>;
export type PushResult = { pushed: number; skipped: number };

/** The number of the last row in each table of a catalogue file. Rows that are added later have higher numbers. */
export type LastRows = Partial<Record<CatalogueTable, number>>;

/**
 * Reads the rows of a catalogue file, or only those added after `after`, on a separate connection. A missing file or
 * table has no rows.
 */
export async function readSqliteCatalogue(
  path: string,
  open: (path: string) => Promise<CatalogueEngine>,
  after: LastRows = {},
): Promise<CatalogueContent> {
  const content = Object.fromEntries(CATALOGUE_TABLES.map((table) => [table, []])) as unknown as CatalogueContent;
  if (!existsSync(path)) return content;
  const file = await open(path);
  try {
    const tables = await file.all("SELECT name FROM sqlite_master WHERE type = 'table'", []);
    const present = new Set(tables.map(({ name }) => name));
    for (const table of CATALOGUE_TABLES) {
      if (!present.has(table)) continue;
      content[table] = await file.all(`SELECT * FROM ${table} WHERE rowid > ?`, [after[table] ?? 0]);
    }
    return content;
  } finally {
    await file.close();
  }
}

/** Inserts the rows that PostgreSQL doesn't have yet, all or none. Existing rows stay as they are. */
export async function pushCatalogue(content: CatalogueContent, postgres: PostgresEngine): Promise<PushResult> {
  const columnsOf = new Map<CatalogueTable, string[]>();
  for (const table of CATALOGUE_TABLES) columnsOf.set(table, await columnNames(postgres, table));

  return postgres.inTransaction(async (connection) => {
    let pushed = 0;
    let skipped = 0;
    for (const table of CATALOGUE_TABLES) {
      const key = CATALOGUE_KEYS[table];
      const known = columnsOf.get(table) ?? [];
      for (const row of content[table]) {
        const columns = Object.keys(row).filter((column) => known.includes(column));
        const hasKey = row[key] !== null && row[key] !== '' && columns.includes(key);
        const inserted = hasKey && (await connection.run(insertSql(table, columns), valuesOf(row, columns)));
        if (inserted) pushed += 1;
        else skipped += 1;
      }
    }
    return { pushed, skipped };
  });
}

/** Builds an INSERT statement. Rows that exist already stay as they are, unless `onConflict` says otherwise. */
export function insertSql(table: CatalogueTable, columns: string[], onConflict = 'NOTHING', rows = 1): string {
  const names = columns.map(safeName);
  const values = `(${names.map(() => '?').join(', ')})`;
  return (
    `INSERT INTO ${table} (${names.join(', ')}) VALUES ${Array(rows).fill(values).join(', ')} ` +
    `ON CONFLICT (${CATALOGUE_KEYS[table]}) DO ${onConflict}`
  );
}

export const valuesOf = (row: CatalogueRow, columns: string[]) => columns.map((column) => row[column] as StoredValue);

/** The column names come from a file that any program could have written. */
function safeName(name: string): string {
  if (!/^[a-z_][a-z0-9_]*$/i.test(name)) throw new Error('Unexpected catalogue column.');
  return name;
}
