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
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { startBucket } from '../tests/bucket';
import { SIGNED_BY_ITSELF } from '../tests/signed-by-itself';
import { freeBaseName, slugFromTitle, stamp } from './naming';
import { safeFileId } from './safe-file-id';
import {
  commitFile,
  copyDecrypted,
  localFile,
  type PlaybackTarget,
  playbackTarget,
  putObject,
  readMeetingMeta,
  removePart,
  setAccountApi,
  signedGetUrl,
  testOnline,
  writeMeetingMeta,
  writeSidecar,
} from './storage';

const folders: string[] = [];
const newFolder = (parent = tmpdir()) => {
  folders.push(mkdtempSync(join(parent, 'tavlo-storage-')));
  return folders.at(-1) as string;
};
const noBucket = {
  ...{ s3Endpoint: '', s3Region: '', s3Bucket: '', s3AccessKey: '', s3Secret: '' },
  ...{ workspaceS3Connected: false, activeWorkspaceOrgId: null as string | null },
};
let settings: typeof noBucket & { localBucket: string };

beforeEach(() => {
  settings = { ...noBucket, localBucket: newFolder() };
});
afterAll(() => {
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

describe('names', () => {
  test.each([
    ['Weekly sync: Q3/Q4 plan', 'Weekly-sync-Q3Q4-plan'],
    ['  - a  &&  b - ', 'a-b'],
    ['Überblick — 会議', 'berblick'],
    ['会議', 'Tavlo'],
    ['.NET talk', 'NET-talk'],
    ['x'.repeat(100), 'x'.repeat(60)],
  ])('turns the title "%s" into the file name %s', (title, slug) => expect(slugFromTitle(title)).toBe(slug));

  test.each(['', '  ', '???'])('refuses the title "%s"', (title) => {
    expect(() => slugFromTitle(title)).toThrow('Name the video before saving.');
  });

  test('numbers a name that is taken, starting with 2', () => {
    const date = new Date(2025, 1, 3, 9, 5);
    expect(stamp(date)).toBe('2025-02-03-0905');
    const taken = ['Demo_2025-02-03-0905', 'Demo_2025-02-03-0905-2'];
    const free = freeBaseName(
      'Demo',
      (name) => taken.includes(name),
      () => date,
    );
    expect(free).toBe('Demo_2025-02-03-0905-3');
  });

  test('uses an id as a file name only if it is harmless', () => {
    expect(safeFileId('mtg_1-A')).toBe('mtg_1-A');
    for (const id of ['../../etc/passwd', 'a.b', '', 'x'.repeat(81)])
      expect(safeFileId(id)).toMatch(/^id-[0-9a-f]{32}$/);
  });
});

test('an object key never leads out of the library', () => {
  const path = join(settings.localBucket, 'videos', 'a.mp4');
  expect(localFile(settings, 'videos//a.mp4')).toBe(path);
  for (const key of ['', '/', '../a.mp4', 'videos/../../a.mp4']) expect(localFile(settings, key)).toBeNull();
  expect(localFile({ localBucket: '' }, 'videos/a.mp4')).toBeNull();
});

test('a finished file replaces the library file, also from another disk', async () => {
  const elsewhere = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();
  for (const [parent, content] of [
    [tmpdir(), 'first'],
    [elsewhere, 'second'],
  ] as const) {
    const finished = join(newFolder(parent), 'take.mp4');
    writeFileSync(finished, content);
    const stored = await commitFile(settings, 'videos/a.mp4', finished);
    expect(readFileSync(stored.path, 'utf8')).toBe(content);
    expect(existsSync(finished)).toBe(false);
    await commitFile(settings, 'videos/a.mp4', stored.path);
  }
  expect(readdirSync(join(settings.localBucket, 'videos'))).toEqual(['a.mp4']);
  await expect(commitFile(settings, 'videos/b.mp4', '/nowhere/take.mp4')).rejects.toThrow('Nothing was captured.');
});

test('stores nothing while the drive of the library is away', async () => {
  const source = join(newFolder(), 'take');
  writeFileSync(source, 'take');
  const mountPoint = newFolder();
  const away = commitFile({ localBucket: join(mountPoint, 'Tavlo') }, 'videos/a.webm', source);
  await expect(away).rejects.toThrow('Connect the drive of your library');
  const unplug = async () => {
    rmSync(settings.localBucket, { recursive: true });
    throw new Error('The drive does not answer.');
  };
  const cutOff = commitFile(settings, 'videos/a.webm', source, unplug);
  await expect(cutOff).rejects.toThrow('Connect the drive of your library');
  // Where no folder can be created, Node's own recursive `mkdir` never returns.
  await expect(commitFile({ localBucket: '/proc' }, 'videos/a.webm', source)).rejects.toThrow();
  expect([readdirSync(mountPoint), existsSync(source)]).toEqual([[], true]);
});

test('never copies an encrypted file without decrypting it', async () => {
  const path = join(settings.localBucket, 'a.mp4');
  writeFileSync(path, 'TVEF…');
  const copy = join(newFolder(), 'copy.mp4');
  await expect(copyDecrypted({ kind: 'file', path }, copy)).rejects.toMatchObject({ code: 'NOT_INITIALIZED' });
  expect(existsSync(copy)).toBe(false);
});

test("keeps the user's own JSON files beside their videos, and a damaged `meeting.json`", () => {
  const notes = join(settings.localBucket, 'a.json');
  for (const [own, after] of [
    ['{"mine":1}', '{"mine":1}'],
    ['[1]', '[1]'],
    ['{"id":"7","title":"Interview","created_at":"May"}', '{"id":"7","title":"Interview","created_at":"May"}'],
    ['{"id":"old","video_key":"a.mp4"}', '{"id":"new","video_key":"a.mp4"}'],
  ] as const) {
    writeFileSync(notes, own);
    writeSidecar(join(settings.localBucket, 'a.mp4'), { id: 'new', video_key: 'a.mp4' });
    expect(readFileSync(notes, 'utf8')).toBe(after);
  }
  const meeting = join(settings.localBucket, 'Meetings', 'm');
  mkdirSync(meeting, { recursive: true });
  writeFileSync(join(meeting, 'meeting.json'), '{"title":"cut o');
  expect(readMeetingMeta(meeting)).toBeNull();
  writeMeetingMeta(meeting, { id: 'm' });
  expect(readMeetingMeta(meeting)).toEqual({ id: 'm' });
  expect(readFileSync(join(meeting, 'meeting.json.preserved'), 'utf8')).toBe('{"title":"cut o');
});

describe('the online bucket', () => {
  let bucket: Awaited<ReturnType<typeof startBucket>>;
  let own: typeof settings;

  beforeEach(async () => {
    bucket = await startBucket();
    own = { ...settings, s3Endpoint: bucket.address, s3Bucket: 'takes', s3AccessKey: 'access-key', s3Secret: 'secret' };
    return () => bucket.stop();
  });

  test('is created if it is missing, accepts large files in parts and returns them', async () => {
    const path = join(newFolder(), 'long.mp4');
    writeFileSync(path, Buffer.alloc(20 * 1024 * 1024, 'ab'));
    const stored = await putObject(own, 'shares/long.mp4', { path, size: statSync(path).size });
    expect(stored).toEqual({ key: 'shares/long.mp4', mode: 'online' });
    expect(bucket.uploadRequests).toHaveLength(2);
    await putObject(own, 'shares/text.txt', 'Hello');
    expect(bucket.buckets.get('takes')?.get('shares/text.txt')).toEqual({
      body: Buffer.from('Hello'),
      type: 'text/plain',
    });
    expect(await (await fetch(await signedGetUrl(own, 'shares/text.txt'))).text()).toBe('Hello');

    // A recording that an earlier version saved online.
    const row = { storage_mode: 'online', video_key: 'shares/long.mp4' };
    const copy = join(newFolder(), 'deep', 'copy.mp4');
    const copyFrom = async (video_key: string) =>
      copyDecrypted((await playbackTarget(own, { ...row, video_key }, 'video')) as PlaybackTarget, copy);
    await copyFrom('shares/long.mp4');
    expect(readFileSync(copy).equals(readFileSync(path))).toBe(true);
    await expect(copyFrom('gone')).rejects.toThrow('Could not download');

    for (const bucketName of ['takes', 'takes', 'removed-since']) {
      await removePart({ ...own, s3Bucket: bucketName }, row, 'video');
    }
    expect([...(bucket.buckets.get('takes')?.keys() ?? [])]).toEqual(['shares/text.txt']);
  });

  test('gets all of a large file, even if the network is away for some seconds', async () => {
    const path = join(newFolder(), 'long.mp4');
    writeFileSync(path, Buffer.alloc(40 * 1024 * 1024, 'ab'));
    const storing = putObject(own, 'long.mp4', { path, size: statSync(path).size });
    await vi.waitFor(() => expect(bucket.uploadRequests.length).toBeGreaterThan(0), { timeout: 20_000 });
    bucket.setAway(true);
    await wait(2_000);
    bucket.setAway(false);
    await storing;
    expect(bucket.buckets.get('takes')?.get('long.mp4')?.body.equals(readFileSync(path))).toBe(true);
  });

  test('gets nothing more once the user has cancelled', async () => {
    await putObject(own, 'a.txt', 'x');
    const path = join(newFolder(), 'short.mp4');
    writeFileSync(path, Buffer.alloc(15 * 1024 * 1024, 'ab'));
    const stop = new AbortController();
    bucket.setAway(true);
    const storing = putObject(own, 'short.mp4', { path, size: statSync(path).size }, undefined, stop.signal);
    await vi.waitFor(() => expect(bucket.lostUploads()).toBeGreaterThan(0), { timeout: 20_000 });
    stop.abort(new Error('Sharing was cancelled.'));
    await expect(storing).rejects.toThrow('Sharing was cancelled.');
    bucket.setAway(false);
    await wait(2_000);
    expect([...(bucket.buckets.get('takes')?.keys() ?? [])]).toEqual(['a.txt']);
  });

  test("doesn't keep a film that was completed just as the user cancelled", async () => {
    await putObject(own, 'a.txt', 'x');
    const path = join(newFolder(), 'long.mp4');
    writeFileSync(path, Buffer.alloc(20 * 1024 * 1024, 'ab'));
    const stop = new AbortController();
    const objects = bucket.buckets.get('takes') ?? new Map();
    vi.spyOn(objects, 'set').mockImplementation((key, film) => {
      stop.abort(new Error('Sharing was cancelled.'));
      return Map.prototype.set.call(objects, key, film);
    });
    await putObject(own, 'long.mp4', { path, size: statSync(path).size }, undefined, stop.signal).catch(() => {});
    expect(stop.signal.aborted).toBe(true);
    await removePart(own, { storage_mode: 'online', video_key: 'long.mp4' }, 'video');
    await wait(2_000);
    expect([...objects.keys()]).toEqual(['a.txt']);
  });

  test('says what is wrong with the settings', async () => {
    await expect(testOnline(settings)).rejects.toThrow('Bucket name, access key, and secret are required.');
    await expect(testOnline({ ...own, s3AccessKey: 'wrong' })).rejects.toThrow('InvalidAccessKeyId');
    await expect(testOnline({ ...own, s3Endpoint: 'http://127.0.0.1:9' })).rejects.toThrow('could not be reached');
    const server = createServer(SIGNED_BY_ITSELF);
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    const s3Endpoint = `https://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await expect(testOnline({ ...own, s3Endpoint })).rejects.toThrow("The bucket's certificate is not trusted.");
    server.close();
    expect(await testOnline(own)).toBe(true);
    await expect(testOnline({ ...own, s3Region: 'eu-central-1' })).rejects.toThrow('lies in the region us-east-1');
    await expect(putObject(settings, 'a.txt', 'x')).rejects.toThrow('Configure an online bucket in Settings');
  });

  test('works with a key that may only read and write its objects', async () => {
    const objectsOnly = { ...own, s3AccessKey: 'objects-only' };
    await expect(testOnline(objectsOnly)).rejects.toThrow('AccessDenied');
    bucket.buckets.set('takes', new Map());
    expect(await testOnline(objectsOnly)).toBe(true);
    await putObject(objectsOnly, 'a.txt', 'x');
    expect([...(bucket.buckets.get('takes')?.keys() ?? [])]).toEqual(['a.txt']);
  });

  test("can be the workspace's, unless the user has one", async () => {
    const workspace = { ...settings, workspaceS3Connected: true, activeWorkspaceOrgId: 'org' };
    await expect(putObject(workspace, 'a.txt', 'x')).rejects.toThrow('Cloud upload is not available.');
    bucket.buckets.set('org', new Map());
    setAccountApi({
      requestOrgStoragePresign: async (orgId, { key }) => ({
        url: `${bucket.address}/${key === 'refused.txt' ? 'nowhere' : orgId}/${key}?X-Amz-Credential=access-key/`,
        bucket: 'of-the-workspace',
      }),
    });
    const path = join(newFolder(), 'a.mp4');
    writeFileSync(path, 'video');
    expect(await putObject(workspace, 'a.mp4', { path, size: 5 })).toMatchObject({ bucket: 'of-the-workspace' });
    expect(bucket.buckets.get('org')?.get('a.mp4')).toEqual({ body: Buffer.from('video'), type: 'video/mp4' });
    expect(bucket.uploadRequests).toEqual([{ key: 'a.mp4', length: '5' }]);
    // Only the account service can delete there, but a recording that was shared there can still be deleted.
    const shared = { storage_mode: 'online', video_key: 'orgs/org/u/ann/shares/1/video.mp4' };
    await removePart({ ...workspace, s3Bucket: 'murri' }, shared, 'video');
    await expect(putObject(workspace, 'refused.txt', 'x')).rejects.toThrow('Cloud upload failed (404).');
    await expect(putObject(workspace, 'b.mp4', { path, size: 5 * 1024 ** 3 + 1 })).rejects.toThrow('The limit is 5 GB');
    await putObject({ ...own, workspaceS3Connected: true, activeWorkspaceOrgId: 'org' }, 'b.txt', 'mine');
    expect(bucket.buckets.get('takes')?.has('b.txt')).toBe(true);
    setAccountApi(null);
  });
});
