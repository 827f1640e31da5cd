import type { CatalogueEngine } from './catalogue-engine';

/** Columns that came after the first schema, in the order in which they were added. */
const ADDED_COLUMNS: [table: string, column: string, type: string][] = [
  ['recordings', 'transcript', 'TEXT'],
  ['recordings', 'ai_notes', 'TEXT'],
  ['annotations', 'duration_ms', 'INTEGER NOT NULL DEFAULT 0'],
  ['slack_shares', 'recipient_name', 'TEXT'],
  ['slack_shares', 'recipient_email', 'TEXT'],
  ['recordings', 'tags', 'TEXT'],
  ['recordings', 'velmo_ad_category', 'TEXT'],
  ['recordings', 'velmo_ad_tags', 'TEXT'],
  ['recordings', 'velmo_ad_topic_source', 'TEXT'],
  ['meetings', 'tags', 'TEXT'],
  ['share_links', 'admin_share_id', 'TEXT'],
  ['share_links', 'watch_url', 'TEXT'],
  ['share_links', 'access', 'TEXT'],
  ['share_links', 'retention_days', 'INTEGER'],
  ['share_links', 'viewer_emails', 'TEXT'],
  ['share_links', 'storage_source', 'TEXT'],
  ['recordings', 'summary_by', 'TEXT'],
  ['recordings', 'export_made_of', 'TEXT'],
  ['share_links', 'file_url', 'TEXT'],
  ['recordings', 'is_private', 'INTEGER'],
  ['meetings', 'is_private', 'INTEGER'],
];

const OPTIONAL_TABLES = ['slack_shares'];

/**
 * Without these indexes, SQLite reads through all transcripts to find a few short values. PostgreSQL doesn't need them,
 * because it stores long texts separately.
 */
const INDEXES = {
  recordings_index_1: 'recordings (created_at, id)',
  recordings_index_2: 'recordings (tags)',
  meetings_index_1: 'meetings (tags)',
};

/** Updates the open database to the current schema. Runs at each opening, and changes nothing if it is up to date. */
export async function migrate(engine: CatalogueEngine, schemaSql: string, now = new Date()): Promise<void> {
  await engine.exec(schemaSql);
  const present = new Map<string, string[]>();
  for (const [table] of ADDED_COLUMNS) {
    if (!present.has(table)) present.set(table, await columnNames(engine, table));
  }
  const missing = ADDED_COLUMNS.filter(([table, column]) => {
    const columns = present.get(table) ?? [];
    return !columns.includes(column) && (columns.length > 0 || !OPTIONAL_TABLES.includes(table));
  });
  const steps = missing.map(([table, column, type]): [string, string[]] => [
    `ALTER TABLE ${table} ADD COLUMN ${column} ${type}`,
    [],
  ]);
  if (!(await engine.get('SELECT id FROM schema_migrations WHERE id = ?', ['001']))) {
    steps.push(['INSERT INTO schema_migrations (id, applied_at) VALUES (?, ?)', ['001', now.toISOString()]]);
  }
  if (steps.length > 0) await engine.transaction(steps);
  if (engine.kind !== 'sqlite') return;
  for (const [name, columns] of Object.entries(INDEXES)) {
    await engine.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${columns}`);
  }
}

/** Returns the columns of a table, or none if there is no such table. */
export async function columnNames(engine: CatalogueEngine, table: string): Promise<string[]> {
  const sql =
    engine.kind === 'sqlite'
      ? 'SELECT name FROM pragma_table_info(?)'
      : 'SELECT column_name AS name FROM information_schema.columns WHERE table_name = ? AND table_schema = current_schema()';
  return (await engine.all(sql, [table])).map((row) => String(row.name));
}
