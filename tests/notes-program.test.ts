import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { RecordingView } from '../library/recording-view';
import { openComputers } from './computers';
import { startSpeakers } from './desktop';
import { makeMedia, type SpokenLine } from './media';

const folder = mkdtempSync(join(tmpdir(), 'tavlo-notes-'));
const closing: (() => unknown)[] = [];
let computers: Awaited<ReturnType<typeof openComputers>>;
let pc: Awaited<ReturnType<typeof computers.add>>;

beforeAll(async () => {
  const speakers = await startSpeakers();
  closing.push(speakers.stop);
  for (const [name, value] of Object.entries(speakers.environment)) vi.stubEnv(name, value);
  computers = await openComputers();
  closing.push(() => computers.close());
  await computers.services.addPerson({ email: 'ann@tavlo.test', password: 'correct horse' });
  pc = await computers.add('pc');
}, 240_000);

afterAll(async () => {
  for (const close of closing.reverse()) await close();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const newest = async () => (await pc.evaluate<RecordingView[]>('murri.listRecordings()'))[0];

/** Has voices talk in front of a recording, and answers its notes as they are stored. */
async function notesOf(...spoken: SpokenLine[]) {
  const before = (await newest())?.id;
  const talk = makeMedia(join(folder, 'talk.wav'), {
    picture: false,
    spoken: spoken.map((said) => ({ ...said, pauseSeconds: 1 })),
  });
  await pc.startRecording();
  await promisify(execFile)('ffplay', ['-v', 'quiet', '-nodisp', '-autoexit', talk]);
  await pc.click('Stop recording', 'overlay');
  const id = await pc.until(async () => {
    const recording = await newest();
    return recording && recording.id !== before && recording.has_ai_notes ? recording.id : '';
  }, 90_000);
  return pc.evaluate<string>(`murri.loadAiNotes('${id}')`);
}

test('what two people agree on is in the notes and the title, written on the own computer', async () => {
  pc.start();
  await pc.until(() => pc.evaluate('!!window.murri'));
  await pc.evaluate("murri.accountSignIn('ann@tavlo.test', 'correct horse')");
  await pc.until(async () => (await pc.evaluate<{ ready: boolean }>('murri.whisperStatus()')).ready, 60_000);
  await pc.until(
    () => pc.evaluate('murri.onDeviceStatus().then(({ models }) => models.some((one) => one.present))'),
    60_000,
  );
  await pc.evaluate('murri.setSettings({ workOffline: true })');

  const notes = await notesOf(
    { text: 'The budget is approved.', voice: 'rms' },
    { text: 'Dana will send the report on Friday.' },
    { text: 'We will ship the beta next week.', voice: 'rms' },
  );
  expect(notes).toMatch(/^- Send (the )?report — Dana \(due \d{4}-\d\d-\d\d\)$/im);
  const { title = '', tags } = (await newest()) ?? {};
  expect([title, tags]).toEqual([expect.stringMatching(/budget|report|beta/i), expect.arrayContaining(['local'])]);
  // The page that shows the recording while its notes are written has them, too.
  await pc.shows('Dana');
  await pc.shows(title);

  // Where there is nothing that the model could note, the words themselves are better than nothing.
  const quick = await notesOf({ text: 'Hello hello. Good morning.' });
  expect(quick).toMatch(/^- Hello hello. Good morning.$/m);
  await pc.until(async () => (await newest())?.title !== 'Recording');
  expect(computers.services.calls.filter(({ path }) => path.startsWith('/v1/tasks'))).toEqual([]);
}, 240_000);

test('the program is killed while Tavlo AI writes, and the notes are there after the next start', async () => {
  await pc.evaluate('murri.setSettings({ workOffline: false })');
  const answerAgain = computers.services.disturb({ path: '/v1/tasks/capture_summary', silent: true });
  const notes = notesOf({ text: 'The budget is approved.' });
  const asked = () => computers.services.calls.some(({ path }) => path === '/v1/tasks/capture_summary');
  await pc.until(async () => asked(), 90_000);
  pc.kill();
  answerAgain();
  pc.start();
  expect(await notes).toContain('- The budget is approved.');
}, 240_000);
