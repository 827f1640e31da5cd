import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { MeetingView } from '../library/meeting-view';
import { openComputers } from './computers';
import { makeMedia, type SpokenLine } from './media';
import { WRITTEN_WITHIN_MS } from './patience';

const ANN = { email: 'ann@tavlo.test', password: 'correct horse', fullName: 'Ann Lee' };
const QUESTION = 'What did Omar promise?';

let computers: Awaited<ReturnType<typeof openComputers>>;
let pc: Awaited<ReturnType<typeof computers.add>>;

beforeAll(async () => {
  computers = await openComputers();
  await computers.services.addPerson(ANN);
  pc = await computers.add('pc');
  pc.start();
  await pc.until(() => pc.evaluate('!!window.murri'));
  await pc.evaluate(`localStorage.setItem('tavlo.onboarding.${ANN.email}', '1')`);
  await pc.evaluate(`murri.accountSignIn('${ANN.email}', '${ANN.password}')`);
  await pc.until(async () => (await pc.evaluate<{ ready: boolean }>('murri.whisperStatus()')).ready, 60_000);
});
afterAll(() => computers?.close());

/** Records a meeting in which these lines are spoken, and waits for its notes. */
async function meet(...spoken: SpokenLine[]): Promise<MeetingView> {
  const talk = makeMedia(join(pc.home, 'talk.webm'), {
    picture: false,
    streamed: true,
    spoken: spoken.map((line) => ({ ...line, pauseSeconds: 1 })),
  });
  const { id } = await pc.evaluate<{ id: string }>(`murri.beginMeetingRecording({ title: 'Meeting' })`);
  const sound = readFileSync(talk).toString('base64');
  await pc.evaluate(`murri.appendChunk('${id}', Uint8Array.from(atob('${sound}'), (byte) => byte.charCodeAt(0)))`);
  await pc.evaluate(`murri.finishMeetingRecording({ id: '${id}', title: '', durationMs: 9000 })`);
  return pc.until(async () => {
    const found = await pc.evaluate<MeetingView>(`murri.getMeeting('${id}')`);
    return found.processing_status === 'ready' ? found : null;
  }, WRITTEN_WITHIN_MS) as Promise<MeetingView>;
}

/** Asks the question in the window, and returns the answer or error that appears. */
async function ask(): Promise<string> {
  const field = `document.querySelector('.ask-popover textarea')`;
  await pc.until(() =>
    pc.evaluate(`(() => {
      const write = Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value').set;
      write.call(${field}, '${QUESTION}');
      return ${field}.dispatchEvent(new Event('input', { bubbles: true }));
    })()`),
  );
  await pc.until(() => pc.evaluate(`!${field}.form.querySelector('button').disabled`));
  await pc.evaluate(`${field}.form.requestSubmit()`);
  const answered = `[...document.querySelectorAll('.ask-turn')].at(-1)?.querySelector('.ask-answer, .error')`;
  return pc.until(() => pc.evaluate<string>(`${answered}?.innerText`), WRITTEN_WITHIN_MS);
}

const timesSent = () => computers.services.calls.filter(({ path }) => path === '/v1/tasks/meeting_ask').length;

test("answers a question about meetings online and offline, says when it can't, and opens the meeting behind the answer", async () => {
  await meet({ text: 'The budget is approved.', voice: 'rms' }, { text: 'Omar will send the report on Friday.' });
  await meet({ text: 'We will ship the beta next week.' }, { text: 'Dana will test the server.', voice: 'rms' });
  await pc.click('Meetings');
  await pc.click('Ask');
  expect(await ask()).toMatch(/^Omar promised to send the report by \w{3}\b.+\d{4} \[.+, \w{3}\b.+\d{4}\]\.$/);
  await pc.photograph('build/photos/ask.png');

  await pc.evaluate('murri.setSettings({ workOffline: true })');
  expect(await ask()).toMatch(/Omar.*send.*report.*Friday/);
  expect(timesSent()).toBe(1);

  const modelsAgain = computers.services.disturb({ service: 'modelHub', path: '/*', status: 503 });
  await pc.evaluate(`murri.onDeviceDelete('fast').then(() => murri.onDeviceDelete('accurate'))`);
  expect(await ask()).toBe('Work offline is on and on-device AI is not ready, so this question was not sent anywhere.');
  modelsAgain();

  await pc.evaluate(`document.querySelector('.ask-sources button').click()`);
  await pc.until(() => pc.evaluate(`document.querySelector('main').innerText.includes('Send the report')`));
});
