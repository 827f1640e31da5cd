import { execFile } from 'node:child_process';
import { copyFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import type { BegunRecording } from '../../capture/running/running-captures';
import type { RecordingView } from '../../library/recording-view';
import type { programIn } from '../../tests/program';
import { SCENE_SIZE } from './recorded-scene';

const SECONDS = 2 * 60 * 60;

/**
 * Returns how long the program needs to store a capture of two hours and to play it, in milliseconds. The capture isn't
 * recorded, but made by repeating a shorter one.
 */
export async function storeTwoHours(program: ReturnType<typeof programIn>, film: string): Promise<number> {
  const long = join(dirname(film), 'two-hours.webm');
  // Writes neither an index nor a duration, like a recorder.
  const asRecorded = ['-c', 'copy', '-t', `${SECONDS}`, '-f', 'matroska', '-live', '1', long];
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-y', '-stream_loop', '-1', '-i', film, ...asRecorded]);
  const about = JSON.stringify({ mime: 'video/webm', quality: 'balanced', ...SCENE_SIZE });
  const { id, staging } = await program.evaluate<BegunRecording>(`murri.beginRecording(${about})`);
  await copyFile(long, staging);
  const stopped = Date.now();
  const finish = JSON.stringify({ id, durationMs: SECONDS * 1000, title: 'Two hours' });
  await program.evaluate<RecordingView>(`murri.finishRecording(${finish})`);
  await program.evaluate(`new Promise((plays, fails) => murri.playbackUrl('${id}', 'video').then((address) => {
    const film = Object.assign(document.createElement('video'), { oncanplay: plays, onerror: fails });
    film.src = address.replace('murri://media/', '/media');
  })).then(() => true)`);
  return Date.now() - stopped;
}
