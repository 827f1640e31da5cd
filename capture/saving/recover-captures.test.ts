import { execFileSync, type StdioOptions, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { RecordingRow } from '../../library/recording-view';
import { startCaptures } from '../../tests/captures';
import { childModule } from '../../tests/child-module';
import { makeMedia } from '../../tests/media';

const systemFolder = tmpdir();
const folders: string[] = [];

function newFolder(below = systemFolder) {
  folders.push(mkdtempSync(join(below, 'tavlo-recovery-')));
  return folders.at(-1) as string;
}

beforeEach(() => {
  // Earlier versions staged captures in the temporary folder, so each test needs its own.
  process.env.TMPDIR = newFolder();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterAll(() => {
  process.env.TMPDIR = systemFolder;
  for (const folder of folders) rmSync(folder, { recursive: true, force: true });
});

function framesIn(path: string): number {
  const count = ['-count_frames', '-select_streams', 'v', '-show_entries', 'stream=nb_read_frames', '-of', 'csv=p=0'];
  const stdio: StdioOptions = ['ignore', 'pipe', 'ignore'];
  return Number.parseInt(execFileSync('ffprobe', [...count, path], { encoding: 'utf8', stdio }), 10);
}

/**
 * Starts the recorder several times and kills it each time. Returns the ids of the moves that it had begun, at least
 * one.
 */
async function recordUntilKilled(rounds: number, ...places: string[]): Promise<Set<string>> {
  const child = await childModule(join(__dirname, '..', '..', 'tests', 'record-until-killed.ts'));
  const begun = new Set<string>();
  for (let round = 0; round < rounds || !begun.size; round += 1) {
    const recorder = child.start(...places);
    let output = '';
    recorder.stdout?.on('data', (text) => {
      output += text;
    });
    await once(recorder.stdout ?? recorder, 'data');
    await wait(Math.random() * 250);
    recorder.kill('SIGKILL');
    await once(recorder, 'close');
    for (const [id] of output.matchAll(/^[0-9a-f-]{36}$/gm)) begun.add(id);
  }
  child.remove();
  return begun;
}

// The second library is on another disk, as on computers that keep temporary files in memory.
test.each([systemFolder, ...(existsSync('/dev/shm') ? ['/dev/shm'] : [])])(
  'has each capture in the library once, and playable, whenever the program is killed (%s)',
  async (disk) => {
    const [folder, library] = [newFolder(), newFolder(disk)];
    const sample = makeMedia(join(newFolder(), 'sample.webm'), { seconds: 3, streamed: true });
    const begun = await recordUntilKilled(8, folder, library, sample);
    const { store, catalogue } = await startCaptures({ folder, library });
    await store.recovery.recoverOrphanScreenStagingDirs();

    const rows = await catalogue.all<RecordingRow>('SELECT * FROM recordings');
    expect(rows.map(({ id }) => id)).toEqual(expect.arrayContaining([...begun]));
    const files = rows.map(({ video_path }) => video_path ?? '');
    expect(new Set(files).size).toBe(rows.length);
    for (const file of files) expect(framesIn(file)).toBeGreaterThan(2);
    for (const { duration_ms } of rows) expect(duration_ms).toBeGreaterThan(0);
    await catalogue.close();
  },
  90_000,
);

const ids = [1, 2, 3, 4, 5, 6, 7].map((digit) => `0b8e5f0c-6f0e-4a57-8a0c-2d9f5b1c7e1${digit}`);

/** Where earlier versions staged captures. */
const earlierFolder = () => join(tmpdir(), 'tavlo');

function stage(id: string | undefined, files: Record<string, string>) {
  const dir = join(earlierFolder(), `rec-${id}`);
  mkdirSync(join(dir, 'note-shots', `${id}`), { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(dir, name), content);
  return dir;
}

test("recovers this account's captures with their length and notes, and leaves the others alone", async () => {
  const [folder, library] = [newFolder(), newFolder()];
  const [measured, reported, tooShort, another, running, unowned, empty] = ids;
  const video = 'x'.repeat(64);
  const timing = JSON.stringify({ liveMs: 12_000, pausedMs: 3_000 });
  // Another program has this process id by now.
  const crashed = stage(measured, { 'owner.json': '{"accountId":"ann","pid":1}' });
  makeMedia(join(crashed, 'video.webm'), { streamed: true, seconds: 2 });
  const noted = `![Snapshot 0:01](note-shots/${reported}/note-001.jpg)`;
  stage(reported, {
    'video.webm': video,
    'timing.json': timing,
    'meta.json': '{"width":640,"quality":"sharp"}',
    'live-notes.md': noted,
    [`note-shots/${reported}/note-001.jpg`]: 'picture',
  });
  stage(tooShort, { 'video.webm': video.slice(1) });
  stage(another, { 'video.webm': video, 'owner.json': '{"accountId":"bob","pid":99999999}' });
  const copy = spawn(process.execPath, ['-e', 'setInterval(console.log, 50)']);
  await once(copy.stdout, 'data');
  stage(running, { 'video.webm': video, 'owner.json': JSON.stringify({ accountId: 'ann', pid: copy.pid }) });
  stage(unowned, { 'video.webm': video, 'timing.json': 'torn' });
  // Two days ago, the program was killed before the first picture.
  utimesSync(stage(empty, { 'live-notes.md': 'The price is a secret' }), 0, Date.now() / 1000 - 2 * 24 * 3600);

  const enqueueLibraryMp4 = vi.fn();
  const settleScreenCapture = vi.fn();
  const after = { enqueueLibraryMp4, settleScreenCapture };
  const { store, catalogue, told } = await startCaptures({ folder, library }, { after });
  await Promise.all([store.recovery.recoverOrphanScreenStagingDirs(), store.recovery.recoverOrphanScreenStagingDirs()]);

  const rows = await catalogue.all<RecordingRow>('SELECT * FROM recordings ORDER BY id');
  expect(rows.map(({ id, duration_ms }) => [id, duration_ms])).toEqual([
    [measured, expect.closeTo(2_000, -2)],
    [reported, 12_000],
    [unowned, 0],
  ]);
  expect(rows[1]).toMatchObject({ title: 'Recording', width: 640, quality: 'sharp', mime_type: 'video/webm' });
  expect(rows[1]?.ai_notes).toContain(noted);
  expect(existsSync(join(library, 'videos', 'note-shots', `${reported}`, 'note-001.jpg'))).toBe(true);
  expect(readdirSync(earlierFolder()).sort()).toEqual([tooShort, another, running].map((id) => `rec-${id}`));
  expect(told.filter(([name]) => name === 'onRecordingFinished')).toHaveLength(3);
  expect(enqueueLibraryMp4).toHaveBeenCalledTimes(3);
  expect(settleScreenCapture.mock.calls.map(([{ recordingId }]) => recordingId).sort()).toEqual(
    rows.map(({ id }) => id),
  );

  // The user had quit the other copy while it was saving this capture.
  copy.kill();
  await once(copy, 'exit');
  await store.ends.recoverWaiting();
  expect(await catalogue.get('SELECT id FROM recordings WHERE id = ?', [running])).toEqual({ id: running });
  await catalogue.close();
});

test("recovers a capture later if its row can't be stored, without a second copy", async () => {
  const [folder, library] = [newFolder(), newFolder()];
  stage(ids[0], { 'video.webm': 'x'.repeat(64), 'timing.json': '{"liveMs":5000}' });
  const { store, catalogue } = await startCaptures({ folder, library });
  const run = vi.spyOn(catalogue, 'run').mockRejectedValueOnce(new Error('The disk is full.'));
  await store.recovery.recoverOrphanScreenStagingDirs();
  expect(readdirSync(join(library, 'videos'))).toEqual([]);
  run.mockRestore();
  await store.recovery.recoverOrphanScreenStagingDirs();
  expect(readdirSync(join(library, 'videos')).filter((name) => !name.endsWith('.json'))).toHaveLength(1);
  expect(await catalogue.all('SELECT duration_ms FROM recordings')).toEqual([{ duration_ms: 5_000 }]);
  await catalogue.close();
});

test('keeps the video if the database stores its row but disconnects before it answers', async () => {
  const [folder, library] = [newFolder(), newFolder()];
  const dir = stage(ids[0], { 'video.webm': 'x'.repeat(64), 'timing.json': '{"liveMs":5000}' });
  const { store, catalogue, recordings } = await startCaptures({ folder, library });
  const sizes = async () => (await recordings.listRecordings()).map(({ size_bytes }) => size_bytes);
  const { run } = catalogue;
  const gone = () => Promise.reject(new Error('Connection terminated'));
  const stored = vi.spyOn(catalogue, 'run').mockImplementation(async (...statement) => {
    await run(...statement);
    lookup.mockImplementation(gone);
    return gone();
  });
  const lookup = vi.spyOn(catalogue, 'get');
  await store.recovery.recoverOrphanScreenStagingDirs();
  for (const spy of [stored, lookup]) spy.mockRestore();
  await store.recovery.recoverOrphanScreenStagingDirs();
  expect(await sizes()).toEqual([64]);

  // Earlier versions moved the video back even then.
  renameSync(join(library, 'videos', readdirSync(join(library, 'videos'))[0] ?? ''), join(dir, 'video.webm'));
  await store.recovery.recoverOrphanScreenStagingDirs();
  expect(await sizes()).toEqual([64]);
  await catalogue.close();
});

test.each(['older settings', 'current settings'])(
  "doesn't replace a whole capture with the half that a backup has kept (%s)",
  async (settings) => {
    const [folder, backup, library] = [newFolder(), newFolder(), newFolder()];
    const { store, recordings, catalogue, asking } = await startCaptures({ folder, library });
    const { running } = store;
    const [half, rest] = [Buffer.alloc(64, 'half'), Buffer.from(' and the rest')];
    const film = await running.beginRecording(asking());
    await running.appendChunk(film.id, half);
    cpSync(folder, backup, { recursive: true });
    await running.appendChunk(film.id, rest);
    await store.finishRecording({ id: film.id, durationMs: 4_000 });
    const forAi = await store.aiCaptures.createAiCaptureSession(asking());
    await running.appendChunk(forAi.id, half);
    cpSync(join(folder, 'staging'), join(backup, 'staging'), { recursive: true });
    await running.appendChunk(forAi.id, rest);
    await store.finishAiRecording({ id: forAi.id, durationMs: 5_000 });
    const list = async ({ listRecordings }: typeof recordings) =>
      (await listRecordings()).map(({ id, duration_ms, video_path: path }) => {
        const media = path.endsWith('.webm') ? path : join(path, 'audio.webm');
        return [id, duration_ms, readFileSync(media, 'utf8')];
      });
    const whole = (await list(recordings)).sort();
    expect(whole.map(([, , content]) => content)).toEqual([`${half}${rest}`, `${half}${rest}`]);
    await catalogue.close();

    const isOlder = settings === 'older settings';
    if (!isOlder) cpSync(join(backup, 'staging'), join(folder, 'staging'), { recursive: true });
    // The library is on another drive now, so its path isn't the one in the catalogue.
    const moved = join(newFolder(), 'library');
    renameSync(library, moved);
    const settleAiFolder = vi.fn();
    const places = { folder: isOlder ? backup : folder, library: moved };
    const later = await startCaptures(places, { after: { settleAiFolder } });
    await later.store.recovery.recoverOrphanScreenStagingDirs();
    await later.store.aiRecovery.recoverOrphanAiStagingDirs();
    expect((await list(later.recordings)).sort()).toEqual(whole);
    expect(settleAiFolder).not.toHaveBeenCalled();
    await later.catalogue.close();
  },
);
