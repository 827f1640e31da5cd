import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isEncryptedFile } from '../library/encryption/encrypted-container';
import { probeDurationMs } from '../library/media/media-duration';
import { mediaSource } from '../library/media/media-url';
import type { ListedMeeting, MeetingView } from '../library/meeting-view';
import type { MeetingMedia } from '../meetings/meeting-media';
import { hasRoomBesideCapture } from '../speech/tools/runtime-budget';
import { openComputers } from './computers';
import { makeMedia } from './media';
import { WRITTEN_WITHIN_MS } from './patience';

const ANN = { email: 'ann@tavlo.test', password: 'correct horse', fullName: 'Ann Lee' };

let computers: Awaited<ReturnType<typeof openComputers>>;
let pc: Awaited<ReturnType<typeof computers.add>>;
let talk: string;

beforeAll(async () => {
  computers = await openComputers();
  await computers.services.addPerson(ANN);
  pc = await computers.add('pc');
  talk = makeMedia(join(pc.home, 'talk.webm'), {
    picture: false,
    streamed: true,
    spoken: [
      { text: 'The budget is approved.', voice: 'rms', pauseSeconds: 1 },
      { text: 'Dana will send the report on Friday.', pauseSeconds: 1 },
      { text: 'We will ship the beta next week.', voice: 'rms', pauseSeconds: 1 },
    ],
  });
  pc.start();
  await pc.until(() => pc.evaluate('!!window.murri'));
  await pc.evaluate(`murri.accountSignIn('${ANN.email}', '${ANN.password}')`);
  await pc.until(async () => (await pc.evaluate<{ ready: boolean }>('murri.whisperStatus()')).ready, 60_000);
});

afterAll(() => computers?.close());

/** Records a meeting like the recorder does, but doesn't stop it. Returns its id. */
async function record(title: string): Promise<string> {
  const { id } = await pc.evaluate<{ id: string }>(`murri.beginMeetingRecording({ title: '${title}' })`);
  const sound = readFileSync(talk).toString('base64');
  await pc.evaluate(`murri.appendChunk('${id}', Uint8Array.from(atob('${sound}'), (byte) => byte.charCodeAt(0)))`);
  return id;
}

const finish = (id: string, title = '') =>
  pc.evaluate<MeetingView>(`murri.finishMeetingRecording({ id: '${id}', title: '${title}', durationMs: 9000 })`);
const meeting = (id: string) => pc.evaluate<MeetingView>(`murri.getMeeting('${id}')`);
const listed = () => pc.evaluate<ListedMeeting[]>('murri.listMeetings()');
const staged = () => readdirSync(join(pc.home, 'data', 'staging'));

function settled(id: string) {
  return pc.until(async () => {
    const found = await meeting(id);
    return found.processing_status === 'processing' ? null : found;
  }, WRITTEN_WITHIN_MS) as Promise<MeetingView>;
}

test('transcribes and summarises a meeting, and keeps what the user changes meanwhile', async () => {
  const id = await record('Meeting');
  await pc.evaluate(`murri.setLiveNotes('Ask about the beta.')`);
  const saved = await finish(id);
  expect(saved).toMatchObject({ id, processing_status: 'processing', mime_type: 'murri/meeting' });
  await pc.evaluate(`murri.updateMeeting('${id}', { notes: 'My own notes.', tags: ['Launch'] })`);

  const done = await settled(id);
  expect(done).toMatchObject({ processing_status: 'ready', notes: 'My own notes.', duration_ms: 9000 });
  expect(done.transcript).toMatch(/budget is approved.*Dana will send the report on Friday/s);
  expect(done.summary).toMatch(/budget|report/i);
  expect(done.title).not.toBe('Meeting');
  expect(done.tags).toContain('Launch');
  await pc.until(async () => staged().length === 0);
  expect(isEncryptedFile(join(done.folder_path, 'audio.webm'))).toBe(true);
  expect(existsSync(join(done.folder_path, '.whisper-finish'))).toBe(false);
  const file = join(pc.videos, await pc.evaluate<string>(`murri.saveFile('${id}')`));
  expect(file).toMatch(/\.m4a$/);
  expect(isEncryptedFile(file)).toBe(false);
  expect(statSync(file).mode & 0o077).toBe(0);
  expect(await probeDurationMs(file)).toBeGreaterThan(5_000);

  const ask = (question: string) => pc.evaluate<MeetingView>(`murri.${question}`);
  const revised = await ask(`reviseMeetingSummary('${id}', 'Add that Omar is away.')`);
  expect(revised.summary).toContain('- Omar is away.');
  await ask(`updateMeeting('${id}', { title: 'Our launch' })`);
  const anew = await ask(`generateMeetingSummary('${id}', { folder_path: '${done.folder_path}', byUser: true })`);
  expect(anew).toMatchObject({ title: 'Our launch', summary: done.summary, notes: 'My own notes.' });
});

test.runIf(hasRoomBesideCapture())(
  'transcribes a meeting while the next one is recorded, and summarises it afterwards',
  async () => {
    const id = await record('Weekly');
    const next = await record('Review');
    // Starts the live captions, which belong to every recording.
    await pc.evaluate(`murri.appendLiveStreamAudio('${next}', new Uint8Array(3200), 0)`);
    await finish(id);
    const heard = await pc.until(async () => {
      const found = await meeting(id);
      return found.transcript && !found.transcript_draft ? found : null;
    }, WRITTEN_WITHIN_MS);
    expect(heard?.processing_status).toBe('processing');
    await finish(next);
    expect([await settled(id), await settled(next)]).toMatchObject([
      { processing_status: 'ready' },
      { processing_status: 'ready' },
    ]);
  },
);

test('completes a meeting by itself after the program was killed while recording, and again while transcribing', async () => {
  const id = await record('Weekly');
  const startAgain = async () => {
    pc.kill();
    pc.start();
    await pc.until(() => pc.evaluate('murri.accountStatus().then((account) => account.unlocked)'), 30_000);
    return pc.until(async () => (await listed()).find((one) => one.id === id), 30_000);
  };
  expect(await startAgain()).toMatchObject({ title: 'Weekly', processing_status: 'processing' });
  const { folder_path: folder } = await meeting(id);
  await pc.until(async () => isEncryptedFile(join(folder, 'audio.webm')));
  expect(readdirSync(join(pc.home, 'data', 'staging'), { recursive: true }).join()).not.toContain('audio.webm');
  const { media } = await pc.evaluate<MeetingMedia>(`murri.meetingMediaUrl('${id}', '${folder}')`);
  const address = JSON.stringify(mediaSource(media?.url ?? ''));
  const lengthSeconds = `new Promise((loaded, failed) => {
    const player = new Audio(${address});
    Object.assign(player, { onloadedmetadata: () => loaded(player.duration), onerror: () => failed(player.error) });
  })`;
  expect(await pc.evaluate(lengthSeconds)).toBeGreaterThan(5);

  await startAgain();
  const done = await settled(id);
  expect(done.processing_status).toBe('ready');
  expect(done.transcript).toContain('Dana will send the report on Friday');
  await pc.until(async () => staged().length === 0);

  expect(await pc.evaluate(`murri.deleteMeeting('${id}')`)).toBe(true);
  expect(existsSync(done.folder_path)).toBe(false);
  expect((await listed()).some((one) => one.id === id)).toBe(false);
});
