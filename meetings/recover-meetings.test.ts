import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { stateFilesWritten } from '../core/state-file';
import { makeMedia } from '../tests/media';
import { startMeetings } from '../tests/meetings';
import { markFailed } from './meeting-processing-state';

/**
 * Simulates that the program is killed just before it notes in the staging folder that the meeting is stored (`listed`),
 * or that its recording is in its folder (`stash`).
 */
const killed = vi.hoisted(() => ({ before: 'listed' as 'listed' | 'stash', reached: null as (() => void) | null }));
vi.mock('./meeting-staging', async (original) => {
  const real = await original<typeof import('./meeting-staging')>();
  return {
    ...real,
    saveMeetingStaging(...[session, fields]: Parameters<typeof real.saveMeetingStaging>) {
      if (!killed.reached || !fields[killed.before]) return real.saveMeetingStaging(session, fields);
      killed.reached();
      return new Promise<void>(() => {});
    },
  };
});

test.each(['listed', 'stash'] as const)(
  "uses one folder for a meeting whose saving was interrupted (%s), and doesn't bring it back after it was deleted",
  async (before) => {
    vi.spyOn(console, 'log').mockReturnValue();
    const folder = mkdtempSync(join(tmpdir(), 'tavlo-recover-'));
    const library = join(folder, 'library');
    mkdirSync(library);
    const talk = readFileSync(makeMedia(join(folder, 'talk.webm'), { picture: false, streamed: true, seconds: 3 }));
    const first = await startMeetings({ folder, library });
    const { id } = await first.ask.beginMeetingRecording({ title: 'Weekly' });
    await first.store.running.appendChunk(id, talk);
    await new Promise<void>((reached) => {
      Object.assign(killed, { before, reached });
      void first.ask.finishMeetingRecording({ id, durationMs: 3_000 });
    });
    killed.reached = null;
    await first.close();
    const about = join(folder, 'staging', `meeting-${id}`, 'meta.json');
    writeFileSync(about, JSON.stringify({ ...JSON.parse(readFileSync(about, 'utf8')), startedAt: 'soon' }));

    const { ask, meetings, close } = await startMeetings({ folder, library });
    await meetings.recoverLeftovers();
    expect(await ask.listMeetings()).toMatchObject([{ id, title: 'Weekly', processing_status: 'processing' }]);
    expect(readdirSync(join(library, 'Meetings'))).toHaveLength(1);
    // Only the recording in the meeting's folder is encrypted.
    expect(readdirSync(join(folder, 'staging', `meeting-${id}`))).not.toContain('audio.webm');
    await ask.deleteMeeting(id);
    expect([await ask.listMeetings(), readdirSync(join(library, 'Meetings'))]).toEqual([[], []]);
    await close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  },
  60_000,
);

test('a capture that a full disk has cut off is as long as its sound, and not as its recorder reported', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-full-'));
  const library = join(folder, 'library');
  mkdirSync(library);
  const talk = readFileSync(makeMedia(join(folder, 'talk.webm'), { picture: false, streamed: true, seconds: 3 }));
  const first = await startMeetings({ folder, library });
  const { running, aiCaptures } = first.store;
  const begin = [
    () => first.ask.beginMeetingRecording({}),
    () => aiCaptures.createAiCaptureSession(running.asking(null)),
  ];
  for (const beginOne of begin) {
    const { id } = await beginOne();
    await running.appendChunk(id, talk);
    running.persistLiveTiming({ liveMs: 20_000, event: 'status' });
    await stateFilesWritten();
  }
  await first.close();

  const { ask, meetings, store, recordings, close } = await startMeetings({ folder, library });
  await Promise.all([meetings.recoverLeftovers(), store.aiRecovery.recoverOrphanAiStagingDirs()]);
  const lengths = [...(await ask.listMeetings()), ...(await recordings.listRecordings())].map((one) => one.duration_ms);
  expect(lengths).toEqual([expect.closeTo(3_000, -2), expect.closeTo(3_000, -2)]);
  await close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}, 60_000);

test("doesn't replace a whole meeting with the half in a backup that was made during it", async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-backup-'));
  const inFolder = (name: string) => join(folder, name);
  const [library, data, backup, older] = [inFolder('library'), inFolder('data'), inFolder('backup'), inFolder('older')];
  for (const path of [library, data]) mkdirSync(path);
  const spoken = [
    { text: 'The budget is approved.', pauseSeconds: 1 },
    { text: 'Dana will send the report on Friday.' },
  ];
  const talk = readFileSync(makeMedia(join(folder, 'talk.webm'), { picture: false, streamed: true, spoken }));
  const half = talk.length / 2;
  /** Waits until all meetings are processed and nothing is staged any more, and returns them. */
  const processed = async (settings: string, { ask }: Awaited<ReturnType<typeof startMeetings>>) => {
    await vi.waitFor(async () => {
      const states = (await ask.listMeetings()).map(({ processing_status }) => processing_status);
      expect([states, readdirSync(join(settings, 'staging'))]).toEqual([['ready', 'ready'], []]);
    }, 60_000);
    return Promise.all(
      (await ask.listMeetings()).map(async ({ id, folder_path, mime_type, duration_ms }) => {
        const { transcript } = await ask.getMeeting(id);
        return { id, mime_type, duration_ms, transcript, bytes: statSync(join(folder_path, 'audio.webm')).size };
      }),
    );
  };

  const first = await startMeetings({ folder: data, library });
  // The catalogue in the backup contains neither meeting, but only the notes to which the second one is added.
  await first.ask.createMeetingNotes({ title: 'Planned', calendarEventId: 'event' });
  cpSync(data, backup, { recursive: true });
  for (const calendarEventId of ['', 'event']) {
    const { id } = await first.ask.beginMeetingRecording({ title: 'Weekly', calendarEventId });
    await first.store.running.appendChunk(id, talk.subarray(0, half));
    const staged = join('staging', `meeting-${id}`);
    cpSync(join(data, staged), join(backup, staged), { recursive: true });
    await first.store.running.appendChunk(id, talk.subarray(half));
    await first.ask.finishMeetingRecording({ id, durationMs: 6_000 });
  }
  const whole = await processed(data, first);
  await first.close();
  cpSync(join(backup, 'staging'), join(data, 'staging'), { recursive: true });
  cpSync(backup, older, { recursive: true });

  for (const settings of [data, backup, older]) {
    // In the last round, the computer has crashed before the meetings were processed.
    const unfinished = settings === older ? readdirSync(join(library, 'Meetings')) : [];
    for (const name of unfinished) markFailed(join(library, 'Meetings', name));
    const later = await startMeetings({ folder: settings, library });
    await later.meetings.recoverLeftovers();
    later.recordings.work.resume();
    expect(await processed(settings, later)).toEqual(whole);
    await later.close();
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}, 240_000);
