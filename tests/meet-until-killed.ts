/**
 * Resumes the processing of meetings that earlier, killed runs have left. Then records a meeting and has it processed,
 * until the process is killed itself. Prints the meeting's `<id>` once its recording and notes are on disk.
 */
import { readFileSync } from 'node:fs';
import { startMeetings } from './meetings';

const [folder = '', library = '', talk = ''] = process.argv.slice(2);

async function meet() {
  console.log = () => {};
  console.info = () => {};
  console.warn = () => {};
  const sound = readFileSync(talk);
  const { ask, store, meetings, recordings } = await startMeetings({ folder, library });
  process.stdout.write('started\n');
  void meetings.recoverLeftovers();
  recordings.work.resume();
  await ask.retryMeetingProcessing('').catch(() => {});
  const { id } = await ask.beginMeetingRecording({ title: 'Weekly' });
  await store.running.appendChunk(id, sound);
  await store.liveNotes.setLiveNotes(`Notes of ${id}`);
  process.stdout.write(`${id}\n`);
  await ask.finishMeetingRecording({ id, durationMs: 6_000 });
}

void meet();
