/** Opens a catalogue and writes to it until the process is killed, always two rows that belong together. */
import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { createCatalogue } from '../library/catalogue/catalogue';

const [engine, sqlitePath = ''] = process.argv.slice(2);
const memory = engine === 'memory';

async function refuse(): Promise<never> {
  throw new Error('not here');
}

async function write() {
  console.warn = () => {};
  const catalogue = createCatalogue(memory ? { openEmbedded: refuse } : {});
  process.stdout.write('opening\n');
  await catalogue.open({ sqlitePath, schemaSql: readFileSync('resources/schema.sql', 'utf8') });
  while (true) {
    const id = `${process.pid}-${process.hrtime.bigint()}`;
    await catalogue.transaction([
      ['INSERT INTO tags (name) VALUES (?)', [id]],
      ['INSERT INTO recordings (id, transcript) VALUES (?, ?)', [id, 'word '.repeat(2_000)]],
    ]);
    // The in-memory engine only saves after a burst of writes.
    await wait(memory ? 45 : 0);
    process.stdout.write('wrote\n');
  }
}

void write();
