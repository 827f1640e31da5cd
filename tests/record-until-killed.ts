/**
 * Recovers what the killed runs before it have left, then records one take after another, until the process is killed
 * itself. A take is reported as `<id>` once enough of it is on the disk to be played.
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
  const { captures, mp4Jobs, asking } = await startCaptures(
    { folder, library },
    { after: { enqueueLibraryMp4: (id) => mp4Jobs.enqueueLibraryMp4(id) } },
  );
  process.stdout.write('started\n');
  const recovered = captures.recoverOrphanScreenStagingDirs();
  mp4Jobs.resumePendingMp4Jobs();

  for (let take = 0; ; take += 1) {
    const { id } = await captures.beginRecording(asking(), { width: 64, height: 48 });
    for (let piece = 0; piece < PIECES; piece += 1) {
      await captures.appendChunk(id, video.subarray(piece * size, (piece + 1) * size));
      // Every other take leaves nothing but its video to tell how long it is.
      if (take % 2 === 0) captures.persistLiveTiming({ liveMs: (piece + 1) * 500, event: 'status' });
      if (piece === 1) process.stdout.write(`${id}\n`);
      await wait(5);
    }
    await captures.requests.setLiveNotes(null as never, `Notes of ${id}`);
    await captures.requests.finishRecording(null as never, { id, durationMs: 3_000, title: 'Take' });
    if (take % 3 === 2) await recovered;
  }
}

void record();
