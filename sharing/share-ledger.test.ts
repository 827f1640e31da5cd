import { copyFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openRecordings } from '../tests/captures';
import { createShareLedger, type ShareLedger } from './share-ledger';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-shares-'));
const videos = join(folder, 'library', 'videos');
let library: Awaited<ReturnType<typeof openRecordings>>;
let ledger: ShareLedger;

const openLedger = () => createShareLedger(library);

beforeAll(async () => {
  mkdirSync(videos, { recursive: true });
  library = await openRecordings({ folder, library: join(folder, 'library') });
  for (const id of ['one', 'copy', 'old', 'alone']) {
    writeFileSync(join(videos, `${id}.mp4`), 'film');
    await library.catalogue.run(
      `INSERT INTO recordings (id, title, created_at, duration_ms, mime_type, storage_mode, video_key)
       VALUES (?, ?, '2026-03-12', 1000, 'video/mp4', 'local', ?)`,
      [id, id, `videos/${id}.mp4`],
    );
  }
  ledger = openLedger();
});
afterAll(async () => {
  await library.catalogue.close();
  rmSync(folder, { recursive: true, force: true });
});

const names = async (id: string) => (await ledger.sharedWithFor(id)).map(({ name, via }) => `${name} (${via})`);

test('sharing again with the same person changes nothing, and the list is also beside the film', async () => {
  const omar = { name: 'Omar', recipientId: 'U1' };
  const first = await ledger.rememberRecordingShare(library.libraryContext(), 'one', { ...omar, channel: 'slack' });
  await Promise.all([
    ledger.rememberRecordingShare(library.libraryContext(), 'one', { ...omar, channel: 'slack' }),
    ledger.rememberRecordingShare(library.libraryContext(), 'one', { ...omar, channel: 'teams' }),
  ]);
  expect(await names('one')).toEqual(['Omar (slack)', 'Omar (teams)']);
  const { shares } = JSON.parse(readFileSync(join(videos, 'one.mp4.shares.json'), 'utf8'));
  expect(shares).toMatchObject([{ id: first.id, channel: 'slack' }, { channel: 'teams' }]);
  // @ts-expect-error: by the time it is refused here, the message has arrived.
  const byPigeon = ledger.rememberRecordingShare(library.libraryContext(), 'one', { ...omar, channel: 'pigeon' });
  await expect(byPigeon).rejects.toThrow('Share needs');
});

test('a list that was copied with a film belongs to the copy, and older entries need few queries', async () => {
  copyFileSync(join(videos, 'one.mp4.shares.json'), join(videos, 'copy.mp4.shares.json'));
  await library.catalogue.run(
    "INSERT INTO slack_shares (id, recording_id, slack_user_id, shared_at) VALUES ('s1', 'old', 'U2', '2025-01-01')",
  );
  await library.catalogue.run(
    "INSERT INTO share_links (id, recording_id, created_at) VALUES ('l1', 'old', '2025-02-01')",
  );
  const all = await openLedger().sharedWithForAll(await library.recordings.listRecordings());
  expect([...all.keys()].sort()).toEqual(['copy', 'old', 'one']);
  expect(all.get('old')?.map(({ name }) => name)).toEqual(['slack', 'Online link']);
  expect(await names('copy')).toEqual(['Omar (slack)', 'Omar (teams)']);
  expect(await names('alone')).toEqual([]);
});

test('a new catalogue gets the lists that are beside the films, even if one is shared right away', async () => {
  for (const name of ['listed', 'shared']) {
    writeFileSync(join(videos, `${name}.mp4`), 'film');
    const shares = [{ channel: 'slack', name: 'Noa', shared_at: '2026-01-01' }];
    writeFileSync(join(videos, `${name}.mp4.shares.json`), JSON.stringify({ shares }));
  }
  const listed = await library.recordings.listRecordings();
  const idOf = (name: string) => listed.find(({ video_path }) => video_path === join(videos, `${name}.mp4`))?.id ?? '';
  await ledger.rememberRecordingShare(library.libraryContext(), idOf('shared'), { channel: 'teams', name: 'Bo' });
  expect(readFileSync(join(videos, 'shared.mp4.shares.json'), 'utf8')).toMatch(/Noa.*Bo/s);
  const all = await openLedger().sharedWithForAll(listed);
  expect(['listed', 'shared'].map((name) => all.get(idOf(name))?.map((share) => share.name))).toEqual([
    ['Noa'],
    ['Noa', 'Bo'],
  ]);
});

test('a link stays revoked that another computer has revoked, although it is still beside the film', async () => {
  const watch_url = 'https://tavlo.test/watch/1';
  const about = { channel: 'link' as const, name: 'Online link', url: watch_url };
  await ledger.rememberRecordingShare(library.libraryContext(), 'alone', about);
  const links = [{ id: 'ended', recording_id: 'alone', admin_share_id: 'page', watch_url }];
  writeFileSync(join(videos, 'alone.mp4.shares.json'), JSON.stringify({ shares: [], links }));
  await openLedger().sharedWithForAll(await library.recordings.listRecordings());
  expect(await library.catalogue.all("SELECT id FROM share_links WHERE id = 'ended'")).toEqual([]);
});

test('a new catalogue gets all shares of a library in a few writes, each recording with all of its own', async () => {
  const listed = Array.from({ length: 150 }, (_, index) => ({
    id: `many-${index}`,
    video_path: join(videos, `many-${index}.mp4`),
  }));
  for (const { id, video_path } of listed) {
    const shares = [
      { id: `${id}-1`, channel: 'slack', name: 'Noa' },
      { id: `${id}-2`, channel: 'teams', name: 'Bo' },
    ];
    const links = [{ id: `${id}-link`, recording_id: id, admin_share_id: `${id}-page` }];
    writeFileSync(`${video_path}.shares.json`, JSON.stringify({ shares, links }));
  }
  const written: number[] = [];
  const transaction: typeof library.catalogue.transaction = (statements) => {
    written.push(statements.length);
    return library.catalogue.transaction(statements);
  };
  const run = () => Promise.reject(new Error('Each write waits for the disk.'));
  const all = await createShareLedger({
    ...library,
    catalogue: { ...library.catalogue, transaction, run },
  }).sharedWithForAll(listed);
  expect(written).toEqual([300, 150]);
  expect(all.get('many-149')?.map(({ name }) => name)).toEqual(['Noa', 'Bo']);
});
