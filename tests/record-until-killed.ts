/**
 * Recovers what earlier, killed runs have left, then records one capture after another until the process is killed
 * itself. Prints the `<id>` of a capture once enough of it is on disk to be played.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { startCaptures } from './captures';

const [folder = '', library = '', sample = ''] = process.argv.slice(2);
const PIECES = 6;

async function record() {
  console.log = () => {};
  console.warn = () => {};
  const video = readFileSync(sample);
  const size = Math.ceil(video.length / PIECES);
  const { store, recordings, mp4Jobs, asking } = await startCaptures(
    { folder, library },
    { after: { enqueueLibraryMp4: (id) => mp4Jobs.enqueueLibraryMp4(id) } },
  );
  const { running, liveNotes, recovery } = store;
  process.stdout.write('started\n');
  const recovered = recovery.recoverOrphanScreenStagingDirs();
  recordings.work.resume();

  for (let round = 0; ; round += 1) {
    const { id } = await running.beginRecording(asking(), { width: 64, height: 48 });
    for (let piece = 0; piece < PIECES; piece += 1) {
      await running.appendChunk(id, video.subarray(piece * size, (piece + 1) * size));
      // Every other capture saves no timing, so that its length must be read from the video.
      if (round % 2 === 0) running.persistLiveTiming({ liveMs: (piece + 1) * 500, event: 'status' });
      if (piece === 1) process.stdout.write(`${id}\n`);
      await wait(5);
    }
    await liveNotes.setLiveNotes(`Notes of ${id}`);
    await store.finishRecording({ id, durationMs: 3_000, title: 'Capture' });
    if (round % 3 === 2) await recovered;
  }
}

void record();
