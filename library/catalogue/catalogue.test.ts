import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { TLSSocket } from 'node:tls';
import Sqlite from 'better-sqlite3';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { redactSensitiveUrl } from '../../core/redact-url';
import { writeStateFile } from '../../core/state-file';
import { childModule } from '../../tests/child-module';
import { startPostgres } from '../../tests/postgres';
import { SIGNED_BY_ITSELF } from '../../tests/signed-by-itself';
import { createCatalogue } from './catalogue';
import { catalogueRequests, createCatalogueConnection, envCatalogueUrl } from './catalogue-connection';
import { openSqliteFile } from './catalogue-sqlite';
import { isSupabasePostgresUrl } from './hosted-database';
import { readSchemaSql, startupFailureMessage } from './schema-path';

vi.mock('../../core/state-file', { spy: true });

const schemaSql = readFileSync('resources/schema.sql', 'utf8');
const noDocker = { docker: '/nowhere/docker' };
const withoutEmbedded = {
  ...noDocker,
  openEmbedded: async () => {
    throw new Error('built for another computer');
  },
};

/**
 * Makes the engine report a full disk as soon as the file has this many pages. A file that is larger already can't grow
 * any more.
 */
const openWithRoomFor = (pages: number) => async (path: string) => {
  const file = await openSqliteFile(path);
  await file.get(`PRAGMA max_page_count = ${pages}`, []);
  return file;
};

let folder: string;
let postgres: Awaited<ReturnType<typeof startPostgres>>;
let databases = 0;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tavlo-catalogue-'));
  postgres = await startPostgres();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterAll(async () => {
  await postgres.remove();
  rmSync(folder, { recursive: true, force: true });
});

const newFile = () => join(folder, `account-${++databases}`, 'murri.sqlite');
const newDatabase = () => postgres.newDatabase(`catalogue_${++databases}`);

describe.each([
  ['the embedded engine', noDocker, async () => ({ kind: 'sqlite', sqlitePath: newFile(), schemaSql })],
  ['the in-memory engine', withoutEmbedded, async () => ({ kind: 'sqlite', sqlitePath: newFile(), schemaSql })],
  ['PostgreSQL', noDocker, async () => ({ kind: 'postgres', postgresUrl: await newDatabase(), schemaSql })],
])('on %s', (_name, outside, choose) => {
  test('keeps its rows when closed, and changes nothing when opened again', async () => {
    const choice = await choose();
    const db = createCatalogue(outside);
    await db.open(choice);
    expect(await db.status()).toEqual({ kind: choice.kind, connected: true, dockerAvailable: false });
    await db.run('INSERT INTO tags (name) VALUES (?)', ['Équipe']);
    const generation = db.generation();
    await db.open({ ...choice, schemaSql: `;${schemaSql};;` });
    expect(db.generation()).toBeGreaterThan(generation);
    expect(await db.all('SELECT name FROM tags')).toEqual([{ name: 'Équipe' }]);
    expect(await db.all('SELECT id FROM schema_migrations')).toEqual([{ id: '001' }]);
    await db.close();
    await expect(db.get('SELECT 1')).rejects.toMatchObject({ code: 'CATALOGUE_CLOSED' });
  });

  test('stores and returns the same values as the other engines', async () => {
    const db = createCatalogue(outside);
    await db.open(await choose());
    const insert =
      'INSERT INTO recordings (id, title, duration_ms, mix_original, video_key, width) VALUES (?, ?, ?, ?, ?, ?)';
    await db.run(insert, ['a', 'What?', 3_000, true, undefined, Number.NaN]);
    await db.run(insert, ['b', 5 as never, 1_500.7, false, 'videos/b.mp4', 640]);
    await db.run('UPDATE recordings SET ai_notes = ? WHERE lower(title) = lower(?)', ['# Notes', 'WHAT?']);
    expect(
      await db.get('SELECT title, duration_ms, mix_original, video_key, width, ai_notes FROM recordings WHERE id = ?', [
        'a',
      ]),
    ).toEqual({
      title: 'What?',
      duration_ms: 3_000,
      mix_original: 1,
      video_key: null,
      width: null,
      ai_notes: '# Notes',
    });
    expect(await db.get('SELECT title FROM recordings WHERE id = ?', ['b'])).toEqual({ title: '5' });
    expect(await db.all('SELECT COUNT(*) AS amount, SUM(width) AS wide FROM recordings')).toEqual([
      { amount: 2, wide: 640 },
    ]);
    expect(await db.get('SELECT id FROM recordings WHERE id = ?', ['c'])).toBeNull();
    await db.close();
  });

  test('runs all statements of a transaction or none', async () => {
    const db = createCatalogue(outside);
    await db.open(await choose());
    const add = 'INSERT INTO tags (name) VALUES (?)';
    await db.transaction([
      [add, ['kept']],
      [add, ['too']],
    ]);
    await expect(db.transaction([['DELETE FROM tags'], [add, ['new']], [add, ['new']]])).rejects.toThrow(/unique/i);
    expect(await db.all('SELECT name FROM tags ORDER BY name')).toEqual([{ name: 'kept' }, { name: 'too' }]);
    await db.close();
  });

  test('adds the missing columns to an older catalogue and keeps its rows', async () => {
    const choice = await choose();
    const older = schemaSql.replace(/CREATE TABLE IF NOT EXISTS annotations[^;]*;/, '');
    const db = createCatalogue(outside);
    await expect(db.open({ ...choice, schemaSql: older })).rejects.toThrow(/annotations/);
    await expect(db.run('SELECT 1')).rejects.toMatchObject({ code: 'CATALOGUE_CLOSED' });
    await db.open(choice);
    await db.run("INSERT INTO annotations (id, recording_id, size) VALUES ('x', 'a', 2.5)");
    expect(await db.get('SELECT duration_ms, size FROM annotations')).toEqual({ duration_ms: 0, size: 2.5 });
    await db.close();
  });
});

test('removes texts from the file that were deleted with an earlier version', async () => {
  const path = join(folder, 'earlier.sqlite');
  const earlier = new Sqlite(path);
  earlier.exec(
    "CREATE TABLE meetings (id TEXT, summary TEXT); INSERT INTO meetings VALUES ('a', 'Ms Miller divorces.')",
  );
  earlier.exec("INSERT INTO meetings VALUES ('b', 'The budget is approved.'); DELETE FROM meetings WHERE id = 'a'");
  earlier.close();
  const opened = await openSqliteFile(path);
  expect(await opened.all('SELECT id FROM meetings', [])).toEqual([{ id: 'b' }]);
  await opened.close();
  expect(readFileSync(path, 'latin1')).not.toContain('Miller');
});

test('a process killed at any moment leaves a catalogue that opens, with whole transactions only', async () => {
  const child = await childModule('tests/write-catalogue.ts');
  try {
    for (const engine of ['embedded', 'memory']) {
      const sqlitePath = newFile();
      for (const [lines, thenMs] of [
        [1, 0],
        [1, 20],
        [1, 60],
        [2, 3],
        [6, 11],
        [12, 0],
      ] as const) {
        const writer = child.start(engine, sqlitePath);
        // The process prints a line when it begins to open the catalogue, and one after each transaction.
        let said = '';
        writer.stdout?.on('data', (text) => {
          said += text;
        });
        await vi.waitFor(() => expect(said.split('\n').length).toBeGreaterThan(lines), {
          timeout: 20_000,
          interval: 1,
        });
        await new Promise((resolve) => setTimeout(resolve, thenMs));
        const gone = new Promise((resolve) => writer.once('exit', resolve));
        writer.kill('SIGKILL');
        await gone;

        const db = createCatalogue(noDocker);
        await db.open({ sqlitePath, schemaSql });
        expect(await db.get('PRAGMA integrity_check')).toEqual({ integrity_check: 'ok' });
        const { notes, texts } = (await db.get<{ notes: number; texts: number }>(
          'SELECT (SELECT COUNT(*) FROM tags) AS notes, (SELECT COUNT(*) FROM recordings) AS texts',
        )) as { notes: number; texts: number };
        expect(notes).toBe(texts);
        if (lines === 12) expect(notes).toBeGreaterThan(0);
        await db.close();
      }
    }
  } finally {
    child.remove();
  }
});

describe('the in-memory engine', () => {
  test('saves shortly after the last write, and only if something was written', async () => {
    const sqlitePath = newFile();
    const db = createCatalogue(withoutEmbedded);
    await db.open({ sqlitePath, schemaSql });
    await vi.waitFor(() => expect(existsSync(sqlitePath)).toBe(true), { timeout: 10_000 });
    await db.close();

    const { mtimeMs, ino } = statSync(sqlitePath);
    await db.open({ sqlitePath, schemaSql });
    await db.all('SELECT * FROM recordings');
    await db.close();
    expect(statSync(sqlitePath)).toMatchObject({ mtimeMs, ino });

    await db.open({ sqlitePath, schemaSql });
    await db.run("INSERT INTO tags (name) VALUES ('last second')");
    db.saveNow(); // as the program exits
    const reader = createCatalogue(noDocker);
    await reader.open({ sqlitePath, schemaSql });
    expect(await reader.all('SELECT name FROM tags')).toEqual([{ name: 'last second' }]);
    await Promise.all([db.close(), reader.close()]);
  });

  test('saves the last change if the program exits while the catalogue is being closed', async () => {
    const sqlitePath = newFile();
    const db = createCatalogue(withoutEmbedded);
    const save = vi
      .mocked(writeStateFile)
      .mockClear()
      .mockReturnValueOnce(new Promise(() => {})); // the disk takes its time
    await db.open({ sqlitePath, schemaSql });
    await vi.waitFor(() => expect(save).toHaveBeenCalled());
    await db.run("INSERT INTO tags (name) VALUES ('last second')");
    void db.close();
    await vi.waitFor(() => expect(db.get('SELECT 1')).rejects.toMatchObject({ code: 'CATALOGUE_CLOSED' }));
    db.saveNow();
    expect(readFileSync(sqlitePath, 'latin1')).toContain('last second');
  });

  test('refuses new changes after a failed save, and loses none of the earlier ones', async () => {
    const logged = vi.spyOn(console, 'error').mockClear().mockReturnValue();
    const sqlitePath = newFile();
    const db = createCatalogue(withoutEmbedded);
    await db.open({ sqlitePath, schemaSql });
    await vi.waitFor(() => expect(existsSync(sqlitePath)).toBe(true));
    const inTheWay = `${sqlitePath}.new`;
    mkdirSync(inTheWay);
    const add = 'INSERT INTO tags (name) VALUES (?)';
    await db.run(add, ['waiting']);
    await vi.waitFor(() => expect(logged).toHaveBeenCalled());
    await expect(db.run(add, ['refused'])).rejects.toThrow(inTheWay);
    rmSync(inTheWay, { recursive: true });
    await db.run(add, ['later']);
    await db.close();
    await db.open({ sqlitePath, schemaSql });
    expect(await db.all('SELECT name FROM tags ORDER BY name')).toEqual([{ name: 'later' }, { name: 'waiting' }]);
    await db.close();
  });

  test('refuses a file whose last changes lie in a journal beside it', async () => {
    const sqlitePath = newFile();
    const db = createCatalogue(noDocker);
    await db.open({ sqlitePath, schemaSql });
    await db.close();
    writeFileSync(`${sqlitePath}-wal`, 'changes');
    await expect(createCatalogue(withoutEmbedded).open({ sqlitePath, schemaSql })).rejects.toMatchObject({
      code: 'CATALOGUE_UNFINISHED',
    });
  });
});

describe('PostgreSQL', () => {
  test('pushes only the rows that the server lacks', async () => {
    const sqlitePath = newFile();
    const local = createCatalogue(noDocker);
    await local.open({ sqlitePath, schemaSql });
    await local.exec(`
      INSERT INTO recordings (id, title, duration_ms) VALUES ('a', 'Mine', 12.5), ('b', 'Local', 1), ('', 'Keyless', 1);
      ALTER TABLE recordings ADD COLUMN only_here TEXT;
      INSERT INTO tags (name) VALUES ('Design');
      CREATE TABLE unknown_there (id TEXT)`);
    await local.close();

    const db = createCatalogue(noDocker);
    await expect(db.pushLocalCatalogue(sqlitePath)).rejects.toThrow('Turn on cloud sync before pushing records.');
    await db.open({ kind: 'postgres', postgresUrl: await newDatabase(), schemaSql });
    await db.run("INSERT INTO recordings (id, title) VALUES ('b', 'There already')");
    expect(await db.pushLocalCatalogue(sqlitePath)).toEqual({ pushed: 2, skipped: 2 });
    expect(await db.pushLocalCatalogue(sqlitePath)).toEqual({ pushed: 0, skipped: 4 });
    expect(await db.all('SELECT id, title FROM recordings ORDER BY id')).toEqual([
      { id: 'a', title: 'Mine' },
      { id: 'b', title: 'There already' },
    ]);

    await db.exec(
      "DELETE FROM recordings; DELETE FROM tags; ALTER TABLE tags ADD CONSTRAINT short CHECK (name <> 'Design')",
    );
    await expect(db.pushLocalCatalogue(sqlitePath)).rejects.toThrow(/short/);
    expect(await db.all('SELECT id FROM recordings')).toEqual([]);
    expect(await db.pushLocalCatalogue(newFile())).toEqual({ pushed: 0, skipped: 0 });
    await db.close();
  });

  test('only fails statements while the server is away, and works again when it is back', async () => {
    const db = createCatalogue(noDocker);
    await db.open({ kind: 'postgres', postgresUrl: await newDatabase(), schemaSql });
    const waiting = expect(db.transaction([['SELECT pg_sleep(20)']])).rejects.toThrow();
    await vi.waitFor(async () => {
      expect(await postgres.run("SELECT 1 FROM pg_stat_activity WHERE query = 'SELECT pg_sleep(20)'")).toHaveLength(1);
    }, 10_000);
    await postgres.kill();
    await waiting;
    await expect(db.all('SELECT 1')).rejects.toThrow();
    await postgres.start();
    expect(await db.all('SELECT 1 AS one')).toEqual([{ one: 1 }]);
    await db.close();
  });

  test("uses the account's own file if the database can't be reached", async () => {
    // The name stands for two addresses, and nothing listens at either.
    const settings = { database: 'postgres', postgresUrl: 'postgres://tavlo@localhost:1/tavlo', localBucket: folder };
    const sqlitePath = newFile();
    const db = createCatalogue(noDocker);
    const outside = { catalogue: db, settings: () => settings, sqlitePath: () => sqlitePath, environment: {} };
    const connection = createCatalogueConnection(outside);
    await expect(connection.connectDatabase()).rejects.toThrow('Could not connect to Postgres.');
    expect(await db.status()).toMatchObject({ kind: 'sqlite', connected: true });

    const again = expect(connection.connectDatabase()).rejects.toThrow();
    // What is written meanwhile waits until the file is open.
    await db.run("INSERT INTO recordings (id) VALUES ('before')");
    await again;
    settings.postgresUrl = await newDatabase();
    await connection.connectDatabase();
    expect(db.kind()).toBe('postgres');
    await db.exec('DELETE FROM recordings');
    const generation = db.generation();
    await postgres.kill();
    await Promise.all([db.all('SELECT 1'), db.all('SELECT 1')]);
    await postgres.start();
    expect([db.kind(), db.generation()]).toEqual(['sqlite', generation + 1]);

    // Only what was written after the server went away is sent to it. Rows that it had deleted before stay deleted.
    await db.run("INSERT INTO recordings (id) VALUES ('meanwhile')");
    await connection.connectDatabase();
    expect(await db.all('SELECT id FROM recordings')).toEqual([{ id: 'meanwhile' }]);

    settings.postgresUrl = '';
    expect(await connection.openCatalogue()).toBeNull();
    expect(db.kind()).toBe('sqlite');
    await db.close();

    await expect(db.open({ kind: 'postgres', postgresUrl: 'postgres://localhost:1/x', schemaSql })).rejects.toThrow();
    expect(await db.status()).toMatchObject({ kind: 'postgres', connected: false });
  });

  test.each(['goes on', 'ends'])('keeps a note for a silent server when the program %s', async (how) => {
    const choice = { kind: 'postgres', postgresUrl: await newDatabase(), sqlitePath: newFile(), schemaSql };
    const db = createCatalogue(noDocker);
    await db.open(choice);
    await db.run("INSERT INTO recordings (id) VALUES ('demo')");
    await db.waitForLocalCopy(choice.sqlitePath);
    postgres.halt(true);
    try {
      const writing = db.run("UPDATE recordings SET ai_notes = 'The last words.'");
      if (how === 'ends') await db.close();
      await writing;
      await db.open({ ...choice, kind: 'sqlite' });
      expect(await db.all('SELECT ai_notes FROM recordings')).toEqual([{ ai_notes: 'The last words.' }]);
    } finally {
      postgres.halt(false);
    }
    await db.close();
  });

  test('has all rows without the server, and sends later what was written meanwhile', async () => {
    const settings = { database: 'postgres', postgresUrl: await newDatabase(), localBucket: folder };
    const sqlitePath = newFile();
    const db = createCatalogue(noDocker);
    const outside = { catalogue: db, settings: () => settings, sqlitePath: () => sqlitePath, environment: {} };
    const connection = createCatalogueConnection(outside);
    const share = async (isShared: boolean) => {
      settings.database = isShared ? 'postgres' : 'sqlite';
      await connection.connectDatabase();
    };
    const notes = () => db.all('SELECT id, ai_notes, tags FROM recordings ORDER BY id');
    const write = (id: string, text: string) => db.run('UPDATE recordings SET ai_notes = ? WHERE id = ?', [text, id]);

    await share(false);
    await db.run("INSERT INTO recordings (id, ai_notes, tags) VALUES ('old', 'of then', 'kept'), ('gone', '', '')");
    // While the catalogue is shared, one text changes, one recording is added, and one is deleted.
    await share(true);
    await db.run("UPDATE recordings SET ai_notes = 'newer', tags = '' WHERE id = 'old'");
    await db.run("INSERT INTO recordings (id, ai_notes, video_path) VALUES ('new', 'first', ?)", [sqlitePath]);
    await db.run("DELETE FROM recordings WHERE id = 'gone'");
    await share(false);
    const shared = [
      { id: 'new', ai_notes: 'first', tags: null },
      { id: 'old', ai_notes: 'newer', tags: '' },
    ];
    expect(await notes()).toEqual(shared);

    await write('new', 'at home');
    await share(true);
    await write('old', 'shared again');
    await postgres.kill();
    await write('new', 'without the server');
    await postgres.start();
    await share(true);
    const later = [
      { id: 'new', ai_notes: 'without the server', tags: null },
      { id: 'old', ai_notes: 'shared again', tags: '' },
    ];
    expect(await notes()).toEqual(later);
    await share(false);
    expect(await notes()).toEqual(later);
    await db.close();
  });

  test('keeps using the shared database if the disk is too full to stop sharing', async () => {
    const settings = { database: 'postgres', postgresUrl: await newDatabase(), localBucket: folder };
    const sqlitePath = newFile();
    let room = 1_000;
    const db = createCatalogue({ ...noDocker, openEmbedded: (path) => openWithRoomFor(room)(path) });
    const outside = { catalogue: db, settings: () => settings, sqlitePath: () => sqlitePath, environment: {} };
    const connection = createCatalogueConnection(outside);
    await connection.connectDatabase();
    await db.run("INSERT INTO recordings (id, video_path, ai_notes) VALUES ('a', ?, 'first')", [sqlitePath]);
    room = 1;
    await connection.connectDatabase();
    const newest = 'newest '.repeat(5_000);
    await db.run('UPDATE recordings SET ai_notes = ?', [newest]);
    const own = { ...settings, database: 'sqlite' };
    await expect(connection.requireUsable(own)).rejects.toThrow('Check that your disk has space');
    expect([db.kind(), await db.all('SELECT ai_notes FROM recordings')]).toEqual(['postgres', [{ ai_notes: newest }]]);

    room = 1_000;
    await connection.connectDatabase();
    settings.database = 'sqlite';
    await connection.connectDatabase();
    expect([db.kind(), await db.all('SELECT ai_notes FROM recordings')]).toEqual(['sqlite', [{ ai_notes: newest }]]);
    await db.close();
  });

  test('waits less for a silent server at startup than when the user connects, and reconnects later', async () => {
    const settings = { database: 'postgres', postgresUrl: await newDatabase(), localBucket: folder };
    const db = createCatalogue(noDocker);
    const sqlitePath = newFile();
    const outside = { catalogue: db, settings: () => settings, sqlitePath: () => sqlitePath, environment: {} };
    const connection = createCatalogueConnection(outside);
    postgres.halt(true);
    try {
      const asked = createCatalogue(noDocker).open({ kind: 'postgres', postgresUrl: settings.postgresUrl, schemaSql });
      const givenUp = asked.catch(() => 'given up');
      expect(await Promise.race([givenUp, connection.openCatalogue()])).toMatchObject({ failure: expect.any(Error) });
      expect([db.kind(), connection.isFallbackOpen()]).toEqual(['sqlite', true]);
      await givenUp;
    } finally {
      postgres.halt(false);
    }
    expect(await connection.returnToServer()).toBe(true);
    await db.close();
  });

  async function startComputer(postgresUrl: string) {
    const settings = { database: 'postgres', postgresUrl, localBucket: folder };
    const sqlitePath = newFile();
    const db = createCatalogue(noDocker);
    const outside = { catalogue: db, settings: () => settings, sqlitePath: () => sqlitePath, environment: {} };
    const connection = createCatalogueConnection(outside);
    await connection.connectDatabase();
    async function share(address: string) {
      Object.assign(settings, { database: address ? 'postgres' : 'sqlite', postgresUrl: address });
      await connection.connectDatabase();
    }
    const plan = () => db.get("SELECT title, tags, ai_notes, transcript FROM recordings WHERE id = 'plan'");
    return { db, connection, share, plan, sqlitePath };
  }

  test('lets the user keep writing while the server is read-only', async () => {
    const postgresUrl = await newDatabase();
    const name = postgresUrl.split('/').at(-1);
    const { db, connection } = await startComputer(postgresUrl);
    await db.run("INSERT INTO recordings (id) VALUES ('old')");
    // A database is read-only after it has moved to a standby, for example.
    const become = async (mode: string) => {
      await postgres.run(`ALTER DATABASE ${name} SET default_transaction_read_only = ${mode}`);
      await postgres.run(`SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = '${name}'`);
    };
    await become('on');
    await db.run("UPDATE recordings SET ai_notes = 'kept'");
    await db.run("INSERT INTO recordings (id) VALUES ('new')");
    const generation = db.generation();
    expect([await connection.returnToServer(), db.generation()]).toEqual([false, generation]);
    await expect(connection.connectDatabase()).rejects.toThrow('read-only');

    await become('off');
    expect(await connection.returnToServer()).toBe(true);
    expect(await db.all('SELECT id, ai_notes FROM recordings ORDER BY id')).toEqual([
      { id: 'new', ai_notes: null },
      { id: 'old', ai_notes: 'kept' },
    ]);
    await db.close();
  });

  test.each([
    ['nowhere', 'database "nowhere" does not exist'],
    ['postgres?user=nobody', 'role "nobody" does not exist'],
  ])("says why it can't connect to %s", async (database, reason) => {
    const asked = createCatalogue(noDocker).test({ kind: 'postgres', postgresUrl: postgres.address(database) });
    await expect(asked).rejects.toThrow(`Could not connect to Postgres. The server says: ${reason}.`);
  });

  test('encrypts the connection if the server can, and says how to accept a self-signed certificate', async () => {
    const heard = vi.fn();
    const server = createServer((connection) => {
      connection.on('error', () => {});
      connection.once('data', () => {
        connection.write('S');
        const encrypted = new TLSSocket(connection, { isServer: true, ...SIGNED_BY_ITSELF });
        encrypted
          .on('error', () => {})
          .once('data', (message) => {
            heard(String(message));
            encrypted.destroy();
          });
      });
    });
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const postgresUrl = `postgres://ann@127.0.0.1:${(server.address() as AddressInfo).port}/films`;
    const connect = (options: string) =>
      createCatalogue(noDocker).test({ kind: 'postgres', postgresUrl: postgresUrl + options });
    await expect(connect('')).rejects.toThrow('Could not connect');
    expect(heard).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('ann'));
    await expect(connect('?sslmode=require')).rejects.toThrow('sslmode=no-verify');
    server.close();
  });

  describe('two computers with one server', () => {
    const addPlan =
      "INSERT INTO recordings (id, title, ai_notes, transcript) VALUES ('plan', 'Plan', 'of the desktop', 'said')";

    test.each(['off', 'lost'])('keeps the changes of both if one writes while sharing is %s', async (reason) => {
      const postgresUrl = await newDatabase();
      const desktop = await startComputer(postgresUrl);
      const laptop = await startComputer(postgresUrl);
      await desktop.db.run(addPlan);
      await (reason === 'off' ? desktop.share('') : postgres.kill());
      await desktop.db.run("UPDATE recordings SET title = 'Plan', tags = 'One' WHERE id = 'plan'");
      expect([desktop.db.kind(), desktop.connection.isFallbackOpen()]).toEqual(['sqlite', reason === 'lost']);
      expect(await desktop.connection.returnToServer()).toBe(false);
      if (reason === 'lost') await postgres.start();
      await laptop.db.run("UPDATE recordings SET ai_notes = 'of the laptop', transcript = '' WHERE id = 'plan'");

      if (reason === 'off') await desktop.share(postgresUrl);
      else expect(await desktop.connection.returnToServer()).toBe(true);
      const both = { title: 'Plan', tags: 'One', ai_notes: 'of the laptop', transcript: '' };
      expect([await desktop.plan(), await laptop.plan()]).toEqual([both, both]);
      await laptop.db.run("UPDATE recordings SET title = 'Later' WHERE id = 'plan'");
      await desktop.share('');
      expect(await desktop.plan()).toEqual({ ...both, title: 'Later' });
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });

    test('brings back the texts and drawings of a recording that the other has deleted and added again', async () => {
      const postgresUrl = await newDatabase();
      const desktop = await startComputer(postgresUrl);
      const laptop = await startComputer(postgresUrl);
      await desktop.db.run(addPlan);
      await desktop.db.run("INSERT INTO annotations (id, recording_id) VALUES ('line', 'plan')");
      await desktop.share('');
      await laptop.db.exec('DELETE FROM annotations; DELETE FROM recordings');
      await laptop.db.run("INSERT INTO recordings (id, title, ai_notes) VALUES ('plan', 'Plan', 'anew')");
      await desktop.share(postgresUrl);
      await desktop.db.waitForLocalCopy(desktop.sqlitePath);
      const both = { title: 'Plan', tags: null, ai_notes: 'anew', transcript: 'said' };
      expect([await laptop.plan(), await laptop.db.all('SELECT id FROM annotations')]).toEqual([
        both,
        [{ id: 'line' }],
      ]);
      await desktop.share('');
      expect(await desktop.plan()).toEqual(both);
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });

    test('adds everything that a new server lacks, and overwrites nothing there', async () => {
      const desktop = await startComputer(await newDatabase());
      await desktop.db.run(addPlan);
      await desktop.db.run("INSERT INTO recordings (id, ai_notes) VALUES ('unknown', 'known')");
      const office = await newDatabase();
      const laptop = await startComputer(office);
      await laptop.db.run("INSERT INTO recordings (id, title, ai_notes) VALUES ('plan', 'Office', '')");
      // A row that the server refuses doesn't keep the others from it.
      await desktop.db.run("INSERT INTO recordings (id) VALUES ('refused')");
      await laptop.db.exec("ALTER TABLE recordings ADD CHECK (id <> 'refused')");
      await desktop.share(office);
      const shared = { title: 'Office', tags: null, ai_notes: 'of the desktop', transcript: 'said' };
      expect(await laptop.plan()).toEqual(shared);
      expect(await laptop.db.all("SELECT ai_notes FROM recordings WHERE id = 'unknown'")).toEqual([
        { ai_notes: 'known' },
      ]);
      await desktop.share('');
      // If both have a text, there is no telling which is newer, so each keeps its own.
      expect(await desktop.plan()).toEqual({ ...shared, title: 'Plan' });
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });

    test('sends long transcripts one by one, so that no statement times out on a slow connection', async () => {
      const postgresUrl = await newDatabase();
      const laptop = await startComputer(postgresUrl);
      await postgres.run(
        `CREATE TABLE arrived (length int);
        CREATE FUNCTION note() RETURNS trigger LANGUAGE plpgsql AS
          'BEGIN INSERT INTO arrived SELECT SUM(LENGTH(transcript)) FROM added; RETURN NULL; END';
        CREATE TRIGGER noted AFTER INSERT ON recordings REFERENCING NEW TABLE AS added EXECUTE FUNCTION note()`,
        postgresUrl.split('/').at(-1),
      );
      const desktop = await startComputer('');
      const said = 'said '.repeat(120_000);
      for (const id of ['a', 'b'])
        await desktop.db.run('INSERT INTO recordings (id, transcript) VALUES (?, ?)', [id, said]);
      await desktop.share(postgresUrl);
      expect(await laptop.db.all('SELECT length FROM arrived')).toEqual(Array(2).fill({ length: said.length }));
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });

    test.each([
      ['a backup', ''],
      ['a backup of an earlier version', 'DROP TABLE own_files'],
    ])('updates a database restored from %s, and brings back nothing older', async (_name, older) => {
      const postgresUrl = await newDatabase();
      const [shared, backup] = [postgresUrl.split('/').at(-1), `backup_${++databases}`];
      const desktop = await startComputer(postgresUrl);
      const laptop = await startComputer(postgresUrl);
      await desktop.db.run(addPlan);
      await laptop.db.run("INSERT INTO recordings (id, ai_notes) VALUES ('trip', 'of then')");
      const alone = () => Promise.all([desktop.share(''), laptop.share('')]);
      await alone();
      await postgres.run(`CREATE DATABASE ${backup} TEMPLATE ${shared}`);
      if (older) await postgres.run(older, backup);

      await desktop.share(postgresUrl);
      await laptop.share(postgresUrl);
      await desktop.db.run("UPDATE recordings SET title = 'Newer', tags = 'After' WHERE id = 'plan'");
      await laptop.db.run("UPDATE recordings SET ai_notes = 'of the laptop' WHERE id = 'plan'");
      await laptop.db.run("UPDATE recordings SET ai_notes = 'newer' WHERE id = 'trip'");
      await desktop.db.run("INSERT INTO recordings (id) VALUES ('new')");
      await alone();
      await postgres.run(`DROP DATABASE ${shared}`);
      await postgres.run(`ALTER DATABASE ${backup} RENAME TO ${shared}`);
      // Makes the server look like a new one, which has made few transactions so far.
      const comesFromFar = () => desktop.db.run('UPDATE known_databases SET seen = 1000000000');
      await comesFromFar();

      await laptop.share(postgresUrl);
      await laptop.db.run("UPDATE recordings SET transcript = 'restored' WHERE id = 'plan'");
      await desktop.share(postgresUrl);
      const whole = { title: 'Newer', tags: 'After', ai_notes: 'of the laptop', transcript: 'restored' };
      expect([await desktop.plan(), await laptop.plan()]).toEqual([whole, whole]);
      expect(await laptop.db.all("SELECT id, ai_notes FROM recordings WHERE id <> 'plan' ORDER BY id")).toEqual([
        { id: 'new', ai_notes: null },
        { id: 'trip', ai_notes: 'newer' },
      ]);
      // From now on, it behaves like any other database.
      await desktop.share('');
      expect(await desktop.plan()).toEqual(whole);
      await laptop.db.run("UPDATE recordings SET title = 'Latest' WHERE id = 'plan'");
      await comesFromFar();
      await desktop.share(postgresUrl);
      await desktop.share('');
      expect(await desktop.plan()).toEqual({ ...whole, title: 'Latest' });
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });

    test('sends changes that an earlier version has noted, and removes no text from the server', async () => {
      const postgresUrl = await newDatabase();
      const laptop = await startComputer(postgresUrl);
      await laptop.db.run(addPlan);
      const desktop = await startComputer('');
      await desktop.db.run("INSERT INTO recordings (id, title, ai_notes) VALUES ('plan', 'Newer', '')");
      const triggers = await desktop.db.all("SELECT name FROM sqlite_master WHERE type = 'trigger'");
      await desktop.db.exec(`${triggers.map(({ name }) => `DROP TRIGGER ${name};`).join('')}
        DROP TABLE row_changes; DROP TABLE known_databases;
        CREATE TABLE noted_changes (number INTEGER PRIMARY KEY, table_name TEXT, row_key TEXT);
        CREATE TABLE shared_databases (address TEXT PRIMARY KEY, told INTEGER, is_followed INTEGER DEFAULT 0);
        INSERT INTO noted_changes VALUES (7, 'recordings', 'plan');
        INSERT INTO shared_databases VALUES ('${redactSensitiveUrl(postgresUrl)}', 6, 1)`);
      await desktop.share(postgresUrl);
      const both = { title: 'Newer', tags: null, ai_notes: 'of the desktop', transcript: 'said' };
      expect(await laptop.plan()).toEqual(both);
      await desktop.share('');
      expect(await desktop.plan()).toEqual(both);
      await Promise.all([desktop.db.close(), laptop.db.close()]);
    });
  });

  test('when two databases are used in turn, each gets what was written without it', async () => {
    const sqlitePath = newFile();
    const [home, office] = [await newDatabase(), await newDatabase()];
    const db = createCatalogue(noDocker);
    const share = async (postgresUrl: string) => {
      await db.open({ kind: postgresUrl && 'postgres', postgresUrl, sqlitePath, schemaSql });
      await db.waitForLocalCopy(sqlitePath);
    };
    const names = async () => (await db.all('SELECT name FROM tags ORDER BY name')).map(({ name }) => name);
    for (const database of [home, office, '']) await share(database);
    await db.run("INSERT INTO tags VALUES ('alone')");
    await share(home);
    await db.run("INSERT INTO tags VALUES ('at home')");
    await share(office);
    expect(await names()).toEqual(['alone', 'at home']);
    await db.run("DELETE FROM tags WHERE name = 'alone'");
    await share(home);
    expect(await names()).toEqual(['at home']);
    await db.close();
  });

  test("copies this computer's rows into a file that has not followed so far, and keeps its own", async () => {
    const sqlitePath = newFile();
    const postgresUrl = await newDatabase();
    const db = createCatalogue(noDocker);
    await db.open({ kind: 'postgres', postgresUrl, schemaSql });
    await db.run(
      "INSERT INTO recordings (id, ai_notes, transcript, video_path) VALUES ('a', 'newer', '', '/away'), ('b', 'of b', '', '/here'), ('c', 'of another computer', '', '/away')",
    );
    await db.run("INSERT INTO annotations (id, recording_id) VALUES ('of-b', 'b'), ('of-c', 'c')");
    await db.open({ sqlitePath, schemaSql });
    await db.exec(
      "INSERT INTO recordings (id, ai_notes, transcript) VALUES ('a', 'old', 'said'); DELETE FROM row_changes",
    );
    await db.open({ kind: 'postgres', postgresUrl, sqlitePath, schemaSql, isOurs: ({ id }) => id === 'b' });
    await db.waitForLocalCopy(sqlitePath);
    await db.open({ sqlitePath, schemaSql });
    expect(await db.all('SELECT id, ai_notes, transcript FROM recordings ORDER BY id')).toEqual([
      { id: 'a', ai_notes: 'newer', transcript: 'said' },
      { id: 'b', ai_notes: 'of b', transcript: '' },
    ]);
    expect(await db.all('SELECT id FROM annotations')).toEqual([{ id: 'of-b' }]);
    await db.close();
  });

  test.each([
    ['postgresql://user:word@aws-0-eu.pooler.supabase.com:6543/postgres', true],
    ['POSTGRES://user@DB.abc.SUPABASE.CO/postgres', true],
    ['postgres://user:wo/rd@db.abc.supabase.co/postgres', true],
    ['postgres://tavlo:word@127.0.0.1:5432/tavlo', false],
    ['postgres://tavlo@notsupabase.com/tavlo', false],
    ['', false],
  ])('tells whether %s is the sign-in service: %s', async (address, refused) => {
    expect(isSupabasePostgresUrl(address)).toBe(refused);
    expect(envCatalogueUrl({ DATABASE_URL: address })).toBe(refused ? '' : address);
    if (refused) {
      await expect(createCatalogue().test({ kind: 'postgres', postgresUrl: address })).rejects.toThrow(/sign-in only/);
    }
  });
});

describe('a damaged file', () => {
  const told: string[] = [];
  const outside = { ...noDocker, onDamage: (error: Error) => told.push(error.message) };
  beforeEach(() => {
    told.length = 0;
    vi.spyOn(console, 'error').mockImplementation(() => {});
  });

  test('is set aside and replaced by a new one if nothing in it can be read', async () => {
    const path = newFile();
    mkdirSync(dirname(path), { recursive: true });
    const db = createCatalogue(outside);
    for (const suffix of ['', '-2']) {
      writeFileSync(path, 'x'.repeat(5_000));
      writeFileSync(`${path}-journal`, 'journal');
      await db.open({ sqlitePath: path, schemaSql });
      await db.run("INSERT INTO recordings (id) VALUES ('new')");
      await db.close();
      expect(told.pop()).toContain(`${path}.preserved${suffix}.`);
      expect(readFileSync(`${path}.preserved${suffix}`, 'utf8')).toHaveLength(5_000);
    }
    await db.open({ sqlitePath: path, schemaSql });
    expect(await db.all('SELECT id FROM recordings')).toEqual([{ id: 'new' }]);
    expect(told).toEqual([]);
    await db.close();
  });

  /** Creates a file with 300 recordings and damages it in the middle of their texts. */
  async function damagedFile(): Promise<string> {
    const path = newFile();
    const db = createCatalogue(outside);
    await db.open({ sqlitePath: path, schemaSql });
    const add = 'INSERT INTO recordings (id, title, transcript) VALUES (?, ?, ?)';
    const ids = Array.from({ length: 300 }, (_, index) => `recording-${index}`);
    await db.transaction(ids.map((id) => [add, [id, `Title of ${id}`, `${id} `.repeat(900)]]));
    await db.close();
    const bytes = readFileSync(path);
    const page = Math.floor(bytes.indexOf('recording-150 recording-150') / 4096) * 4096;
    writeFileSync(path, bytes.fill(0xff, page, page + 4096));
    return path;
  }

  test('is replaced with everything that can still be read, whichever query finds the damage', async () => {
    const db = createCatalogue(outside);
    await db.open({ sqlitePath: await damagedFile(), schemaSql });
    const [rows, found] = await Promise.all([
      db.all<{ title: string; transcript: string | null }>('SELECT title, transcript FROM recordings'),
      db.get('SELECT id FROM recordings WHERE id = ?', ['recording-299']),
    ]);
    expect(found).toEqual({ id: 'recording-299' });
    const whole = rows.filter(({ transcript }) => transcript).length;
    expect(whole).toBeGreaterThan(290);
    // Incomplete rows aren't noted as changed: a shared database may still have them whole.
    expect(await db.get('SELECT COUNT(*) AS amount FROM row_changes')).toEqual({ amount: whole });
    expect(told).toHaveLength(1);
    expect(told[0]).toMatch(/tags of \d of them could not be read/);
    await db.close();
  });

  test("doesn't keep the user in a shared database", async () => {
    const sqlitePath = newFile();
    const choice = { kind: 'postgres', postgresUrl: await newDatabase(), sqlitePath, schemaSql, isOurs: () => true };
    const db = createCatalogue(outside);
    await db.open(choice);
    const add = 'INSERT INTO recordings (id, transcript) VALUES (?, ?)';
    await db.transaction(Array.from({ length: 300 }, (_, id) => [add, [`${id}`, `${id} `.repeat(900)]]));
    await db.waitForLocalCopy(sqlitePath);
    const bytes = readFileSync(sqlitePath);
    const page = Math.floor(bytes.indexOf('150 150') / 4096) * 4096;
    bytes.writeUInt32BE(bytes.readUInt32BE(24) + 1, 24); // otherwise SQLite uses its cache of the file
    writeFileSync(sqlitePath, bytes.fill(0xff, page, page + 4096));
    await db.exec("UPDATE recordings SET title = 'New'");
    await db.waitForLocalCopy(sqlitePath);
    await db.open({ ...choice, kind: 'sqlite' });
    expect((await db.all('SELECT transcript FROM recordings')).length).toBeGreaterThan(290);
    expect(told).toHaveLength(1);
    await db.close();
  });

  test('stays in use while the disk has no room for a new one, and is replaced later', async () => {
    const path = await damagedFile();
    const onFullDisk = createCatalogue({ ...outside, openEmbedded: openWithRoomFor(300) });
    await onFullDisk.open({ sqlitePath: path, schemaSql });
    const readAll = 'SELECT transcript FROM recordings';
    await expect(onFullDisk.all(readAll)).rejects.toThrow('malformed');
    await expect(onFullDisk.all(readAll)).rejects.toThrow('malformed');
    expect(await onFullDisk.get("SELECT title FROM recordings WHERE id = 'recording-299'")).toBeTruthy();
    expect(told.splice(0)).toEqual([expect.stringContaining('Check that your disk has space')]);
    await onFullDisk.close();
    expect(readdirSync(dirname(path))).toEqual(['murri.sqlite']);

    const db = createCatalogue(outside);
    await db.open({ sqlitePath: path, schemaSql });
    expect((await db.all(readAll)).length).toBeGreaterThan(290);
    await db.close();
  });

  test('is replaced if a whole table is lost, and what is written meanwhile goes into the new one', async () => {
    const path = newFile();
    const db = createCatalogue(outside);
    await db.open({ sqlitePath: path, schemaSql });
    await db.run("INSERT INTO meetings (id) VALUES ('meeting')");
    const add = 'INSERT INTO recordings (id, transcript) VALUES (?, ?)';
    await db.transaction(Array.from({ length: 300 }, (_, id) => [add, [`${id}`, 'word '.repeat(900)]]));
    const root = await db.get<{ page: number }>("SELECT rootpage AS page FROM sqlite_master WHERE name = 'recordings'");
    await db.close();
    const start = ((root?.page ?? 0) - 1) * 4096;
    writeFileSync(path, readFileSync(path).fill('Z', start, start + 900));

    await db.open({ sqlitePath: path, schemaSql });
    const reading = db.all('SELECT transcript FROM recordings');
    await new Promise(setImmediate);
    await db.run("INSERT INTO recordings (id) VALUES ('new')");
    await reading;
    expect(await db.all('SELECT id FROM recordings UNION SELECT id FROM meetings')).toEqual([
      { id: 'meeting' },
      { id: 'new' },
    ]);
    expect(told).toEqual([expect.stringContaining('tags of 300 of them could not be read')]);
    await db.close();
  });
});

test('waits for another program that has locked the catalogue, without blocking everything else', async () => {
  const path = newFile();
  const db = createCatalogue(noDocker);
  mkdirSync(dirname(path), { recursive: true });
  const { default: Database } = await import('better-sqlite3');
  const other = new Database(path);
  async function whileHeld<Result>(work: () => Promise<Result>) {
    other.exec('BEGIN EXCLUSIVE');
    const done = work();
    await new Promise((resolve) => setTimeout(resolve, 100));
    other.exec('COMMIT');
    return done;
  }
  await whileHeld(() => db.open({ sqlitePath: path, schemaSql }));
  expect(await whileHeld(() => db.all('SELECT id FROM recordings'))).toEqual([]);
  // The embedded engine is in use, not the one in memory: the table is in the file.
  expect(other.prepare('SELECT id FROM recordings').all()).toEqual([]);
  other.close();
  await db.close();
});

test('lets other work run while many rows are changed one by one', async () => {
  const db = createCatalogue(noDocker);
  await db.open({ sqlitePath: newFile(), schemaSql });
  let turns = 0;
  const others = setInterval(() => {
    turns += 1;
  }, 1);
  for (let row = 0; row < 100; row += 1) await db.run('INSERT INTO tags (name) VALUES (?)', [`Tag ${row}`]);
  clearInterval(others);
  expect(turns).toBeGreaterThan(5);
  await db.close();
});

describe('the local containers', () => {
  /** Creates a stand-in for Docker: a script that logs its arguments, then runs `body`. */
  function standIn(body: string) {
    const path = join(mkdtempSync(join(folder, 'docker-')), 'docker');
    // Like Docker, it remembers the environment with which it created a container.
    const script = `[ "$1" = info ] && exit 0
      [ "$1" = inspect ] && { cat "${path}.made"; exit; }
      echo "$@" >> "${path}.log"
      echo "[\\"POSTGRES_PASSWORD=$TAVLO_DATABASE_PASSWORD\\"]" > "${path}.made"`;
    writeFileSync(path, `#!/bin/sh\n${script}\n${body}\n`, { mode: 0o755 });
    return { docker: path, asked: () => readFileSync(`${path}.log`, 'utf8') };
  }

  test('start, and each account gets its own database as soon as the server accepts connections', async () => {
    const former = await postgres.newDatabase('tavlo');
    const containerHost = /@(.*)\//.exec(former)?.[1];
    const { docker, asked } = standIn('');
    const db = createCatalogue({ docker });
    const settings = { database: 'sqlite', postgresUrl: '', localBucket: folder };
    const outside = { catalogue: db, settings: () => settings, sqlitePath: newFile, environment: {} };
    const connection = createCatalogueConnection(outside);
    const start = (accountId: string) =>
      catalogueRequests({ ...outside, connection, accountId: () => accountId, docker, containerHost }).startDatabase();

    await postgres.kill();
    const starting = start('Ann-1');
    await postgres.start();
    const first = await starting;
    expect(first).toMatchObject({ kind: 'sqlite', connected: false, dockerAvailable: true });
    expect(first.localUrl).toMatch(/^postgresql:\/\/tavlo:[\w-]{24}@.*\/tavlo_Ann-1$/);
    expect((await start('bob')).localUrl).toBe(first.localUrl.replace('Ann-1', 'bob'));

    Object.assign(settings, { database: 'postgres', postgresUrl: first.localUrl });
    await postgres.kill();
    const again = start('Ann-1');
    await postgres.start();
    expect(await again).toEqual({ ...first, kind: 'postgres', connected: true });
    expect(asked()).toMatch(
      /^(compose -f \S+docker-compose\.yml up -d\n){2}compose -f \S+ --profile postgres up -d\n$/,
    );
    // Accounts that still use the former database, which all of them shared, keep it.
    settings.postgresUrl = former;
    expect((await start('Ann-1')).localUrl).toMatch(/\/tavlo$/);
    await db.close();
  });

  test('show the user a message of our own if Docker fails, and not its output', async () => {
    const { docker } = standIn('echo "unknown shorthand flag" >&2; exit 1');
    const settings = () => ({ database: 'sqlite', postgresUrl: '', localBucket: folder });
    const outside = { catalogue: createCatalogue({ docker }), settings, sqlitePath: newFile };
    const connection = createCatalogueConnection(outside);
    const requests = catalogueRequests({ ...outside, connection, accountId: () => 'ann', docker });
    await expect(requests.startDatabase()).rejects.toThrow(/^Docker could not start the database\./);
  });
});

test('tells the user where to download Tavlo again if its schema is missing', () => {
  try {
    readSchemaSql('/nowhere/resources', '/nowhere/main');
    expect.unreachable();
  } catch (error) {
    expect(startupFailureMessage(error, 'https://example.com/download/')).toBe(
      'The database schema (schema.sql) is missing from this install. Looked in: /nowhere/resources/schema.sql, ' +
        '/nowhere/resources/main/schema.sql, /nowhere/main/schema.sql\n\n' +
        'This copy of Tavlo is incomplete. Please download it again from https://example.com/download/.',
    );
  }
});
