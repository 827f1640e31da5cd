import { execFile, execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { ListedMeeting, MeetingView } from '../library/meeting-view';
import { openComputerWithSound } from './computer-with-sound';
import { IS_ON_SMALL_SCREEN, shrinkScreen } from './display';
import { makeMedia } from './media';
import { WRITTEN_WITHIN_MS } from './patience';

let here: Awaited<ReturnType<typeof openComputerWithSound>>;
let pc: typeof here.pc;

beforeAll(async () => {
  here = await openComputerWithSound({ desktop: 'kde', language: 'ru' });
  pc = here.pc;
  pc.start();
  await here.signInAnn();
  await here.speechToolsReady();
});

afterAll(() => here?.close());

const BAR = 'meeting-toolbar';
const staged = () => readdirSync(join(pc.home, 'data', 'staging'));

/** Opens the recorder of a meeting, which hears what the speakers play, and waits until it records. */
async function meet(title: string) {
  const [screen] = await pc.evaluate<{ id: string }[]>('murri.getSources().then(({ sources }) => sources)');
  const what = { sourceId: screen?.id, meeting: true, title, systemAudio: true };
  await pc.evaluate(`murri.openRecorder(${JSON.stringify(what)})`);
  await pc.sees('Stop', BAR);
}

/** Says it again where the machine was too busy to follow: captions then leave something out. */
async function sayUntilRead(text: string, readable = text) {
  const talk = makeMedia(join(here.folder, 'talk.wav'), { picture: false, spoken: [{ text, pauseSeconds: 2 }] });
  await pc.until(async () => {
    await promisify(execFile)('ffplay', ['-v', 'quiet', '-nodisp', '-autoexit', talk]);
    return pc.evaluate(`document.querySelector('.live-lines').innerText.includes(${JSON.stringify(readable)})`);
  }, WRITTEN_WITHIN_MS);
}

/** Ctrl+W, which closes the page of a browser: the key that writes "ц" in Russian. */
async function pressControlW() {
  execFileSync('setxkbmap', ['ru']);
  await pc.evaluate('addEventListener("keyup", () => { isPressed = true; }), isPressed = false');
  await pc.until(async () => {
    execFileSync('xdotool', ['key', 'ctrl+25']);
    return pc.evaluate('isPressed');
  });
}

/** As when the system takes its memory. */
function killSpeechServer() {
  const processes = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n');
  const own = processes.filter((line) => line.includes(join(pc.home, 'data')) && line.includes('--request-path'));
  expect(own).not.toEqual([]);
  for (const line of own) process.kill(Number.parseInt(line, 10), 'SIGKILL');
}

test('what is said in a meeting can be read while it runs, also after its engine has died, and is there at Stop', async () => {
  await meet('Weekly');
  // The window has stepped aside for the call, and its user has looked at another page since.
  expect(await pc.isVisible()).toBe(false);
  await pc.click('Meetings');
  await pc.photograph('build/photos/meeting-bar.png', BAR);
  await pc.click('Live transcript and notes', BAR);
  await pc.until(() => pc.isVisible());
  await pressControlW();
  await sayUntilRead('Dana will send the report on Friday.');
  killSpeechServer();
  // The new one may have missed the first word.
  await sayUntilRead('We will ship the beta next week.', 'ship the beta next week.');
  await pc.photograph('build/photos/live-captions.png');
  await pc.click('Stop', BAR);
  const meeting = await pc.until(async () => {
    const [{ id } = { id: '' }] = await pc.evaluate<ListedMeeting[]>('murri.listMeetings()');
    const found = id ? await pc.evaluate<MeetingView>(`murri.getMeeting('${id}')`) : null;
    return found?.transcript ? found : null;
  });
  expect(meeting).toMatchObject({ title: 'Weekly', processing_status: 'processing', transcript_draft: true });
  expect(meeting?.transcript).toMatch(/Dana will send the report on Friday.*ship the beta next week/s);
});

test('a meeting that is thrown away leaves no word behind', async () => {
  await pc.until(async () => staged().length === 0, WRITTEN_WITHIN_MS);
  await meet('Secret');
  await sayUntilRead('The budget is approved.');
  await pc.click('Expand', BAR);
  await pc.click('Cancel', BAR);
  await pc.shows('Delete recording', BAR);
  await pc.photograph('build/photos/discard-meeting.png', BAR);
  await pc.click('Delete', BAR);
  await pc.until(async () => !(await pc.evaluate<boolean>('murri.recordingLive()')));
  await pc.until(async () => staged().length === 0);
  expect(await pc.evaluate('document.body.innerText')).not.toContain('budget');
  expect(await pc.evaluate<ListedMeeting[]>('murri.listMeetings()')).toHaveLength(1);
});

test("the meeting's bar stays within reach when the screen becomes smaller", async () => {
  await meet('Monthly');
  shrinkScreen();
  await pc.until(() => pc.evaluate(IS_ON_SMALL_SCREEN, BAR));
});
