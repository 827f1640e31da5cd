import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { childModule } from '../tests/child-module';
import { makeMedia } from '../tests/media';
import { startMeetings } from '../tests/meetings';

const ROUNDS = 6;

test('has each meeting once, completed or ready to be completed, whenever the program is killed', async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), 'tavlo-killed-'));
  const library = join(folder, 'library');
  mkdirSync(library);
  const spoken = [{ text: 'The budget is approved.', pauseSeconds: 1 }];
  const talk = makeMedia(join(folder, 'talk.webm'), { picture: false, streamed: true, spoken });
  const child = await childModule(join(__dirname, '..', 'tests', 'meet-until-killed.ts'));
  const begun = new Set<string>();
  for (let round = 0; round < ROUNDS || !begun.size; round += 1) {
    const run = child.start(folder, library, talk);
    // On a fast computer, the meeting can be ready before the program is killed.
    const closed = once(run, 'close');
    let output = '';
    run.stdout?.on('data', (text) => {
      output += text;
    });
    await vi.waitFor(() => expect(output).toContain('started'), 20_000);
    await wait(Math.random() * 1_500);
    run.kill('SIGKILL');
    await closed;
    for (const [id] of output.matchAll(/^[0-9a-f-]{36}$/gm)) begun.add(id);
  }
  child.remove();

  const { ask, meetings, recordings, close } = await startMeetings({ folder, library });
  await meetings.recoverLeftovers();
  recordings.work.resume();
  const listed = await ask.listMeetings();
  expect(listed.map(({ id }) => id)).toEqual(expect.arrayContaining([...begun]));
  expect(new Set(listed.map(({ folder_path }) => folder_path)).size).toBe(listed.length);
  // All of them continue by themselves, except for those that seem to have crashed the program twice.
  const failed = listed.filter(({ processing_status }) => processing_status === 'failed');
  expect(listed.every(({ processing_status }) => processing_status)).toBe(true);
  for (const { id } of failed) await ask.retryMeetingProcessing(id);
  for (const id of begun) {
    await vi.waitFor(async () => {
      expect(await ask.getMeeting(id)).toMatchObject({
        processing_status: 'ready',
        transcript: expect.stringContaining('budget'),
        notes: expect.stringContaining(`Notes of ${id}`),
      });
    }, 150_000);
  }
  // A meeting that was killed before its first sound leaves an empty folder for a day.
  const staged = () =>
    readdirSync(join(folder, 'staging')).filter((name) => listed.some(({ id }) => name.endsWith(id)));
  await vi.waitFor(() => expect(staged()).toEqual([]), 20_000);
  for (const { folder_path } of listed) expect(existsSync(join(folder_path, 'audio.webm'))).toBe(true);
  await close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}, 240_000);
