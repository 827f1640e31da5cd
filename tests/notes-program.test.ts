import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RecordingView } from '../library/recording-view';
import { openComputerWithSound } from './computer-with-sound';
import type { SpokenLine } from './media';
import { WRITTEN_WITHIN_MS } from './patience';

let here: Awaited<ReturnType<typeof openComputerWithSound>>;
let pc: typeof here.pc;

beforeAll(async () => {
  here = await openComputerWithSound();
  pc = here.pc;
});

afterAll(() => here?.close());

const newest = async () => (await pc.evaluate<RecordingView[]>('murri.listRecordings()'))[0];

/** Records spoken lines, waits until the notes, the title and the tags are written, and returns the notes. */
async function notesOf(...spoken: SpokenLine[]) {
  const before = (await newest())?.id;
  await here.recordTalk(spoken);
  const id = await pc.until(async () => {
    const recording = await newest();
    const isWritten = recording?.has_ai_notes && !recording.summary_pending;
    return isWritten && recording.id !== before ? recording.id : '';
  }, WRITTEN_WITHIN_MS);
  return pc.evaluate<string>(`murri.loadAiNotes('${id}')`);
}

test('writes what two people agree on into the notes and the title, without leaving the computer', async () => {
  pc.start();
  await here.signInAnn();
  await here.speechToolsReady();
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
  // The notes also appear on the page that has shown the recording since before they were written.
  await pc.shows('Dana');
  await pc.shows(title);

  // If the model finds nothing to note, the notes contain what was said.
  const quick = await notesOf({ text: 'Hello hello. Good morning.' });
  expect(quick).toMatch(/^- Hello hello. Good morning.$/m);
  expect((await newest())?.title).not.toBe('Recording');
  expect(here.services.calls.filter(({ path }) => path.startsWith('/v1/tasks'))).toEqual([]);
});

const tasks = () => here.services.calls.filter(({ path }) => path.startsWith('/v1/tasks'));
const asked = () => tasks().some(({ path }) => path.endsWith('/capture_summary'));

test('keeps offline recordings private when the user is back online, until they click', async () => {
  await pc.evaluate('murri.setSettings({ workOffline: false })');
  const id = (await newest())?.id;
  expect(await pc.evaluate(`murri.suggestRecordingTags('${id}')`)).toEqual([]);
  // The recording's page is open, and explains what the click does.
  await pc.shows('recorded in private');
  await pc.photograph('build/photos/private.png');
  expect(tasks()).toEqual([]);

  // The quick summary is replaced even if the user has edited it.
  await pc.click('Edit');
  await pc.until(() =>
    pc.evaluate(`(() => {
      document.querySelector('[contenteditable=true]')?.focus();
      return document.execCommand('insertText', false, 'Hm. ');
    })()`),
  );
  await pc.click('Done');
  await pc.until(async () => (await pc.evaluate<string>(`murri.loadAiNotes('${id}')`)).includes('Hm.'));
  await pc.click('Summarise with Tavlo AI');
  await pc.until(async () => asked() && !(await newest())?.summary_pending, WRITTEN_WITHIN_MS);
  await pc.until(() => pc.evaluate(`!document.body.innerText.includes('recorded in private')`));
  expect(await pc.evaluate(`murri.loadAiNotes('${id}')`)).not.toMatch(/Review the transcript|Hm\./);
});

test('writes the notes after a restart if the program was killed while Tavlo AI wrote them', async () => {
  here.services.calls.length = 0;
  const answerAgain = here.services.disturb({ path: '/v1/tasks/capture_summary', silent: true });
  const notes = notesOf({ text: 'The budget is approved.' });
  await pc.until(async () => asked(), WRITTEN_WITHIN_MS);
  pc.kill();
  answerAgain();
  pc.start();
  expect(await notes).toContain('- The budget is approved.');
});
