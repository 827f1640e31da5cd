/*
 * Compares the processor time of the idle program with that of a bare browser window on the same
 * display. The three figures build on each other: first the library is visible, then a paused
 * film, and finally the window is closed, so their order can't change. Each one waits for the
 * program to settle and then measures both processes over the same period.
 */
import { copyFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { BegunRecording } from '../../capture/running/running-captures';
import { makeMedia } from '../../tests/media';
import { openBareWindow, writeStaticPage } from './bare-window';
import type { Extent, Figure } from './measure';
import { processorTimeMs } from './processor-time';
import { openProgram } from './running-program';

const FILM_SECONDS = 20;
/** After a start or a new recording, the program still has work to do in the background. */
const SETTLES_MS = 30_000;

/**
 * Measures the processor time of Tavlo while nobody uses it, and of a browser with a single window at the same time.
 */
export async function measureRest({ brief }: Extent): Promise<Figure[]> {
  // Processor time is counted in steps of 10 ms, so one step is 0.05 % in 20 s, but less than 0.01
  // % in 120 s.
  const seconds = brief ? 20 : 120;
  const running = await openProgram({ panel: true });
  const { program, folder, display } = running;
  const bare = openBareWindow(writeStaticPage(folder), join(folder, 'bare'), {
    environment: { DISPLAY: display.name },
  });

  async function atRest(name: string, aim?: string): Promise<Figure> {
    await wait(SETTLES_MS);
    const pids = [program.pid() ?? 0, bare.pid];
    const before = pids.map(processorTimeMs);
    await wait(seconds * 1000);
    // For example, 600 ms of processor time in 120 s are 0.5 % of one core.
    const [ours = 0, reference = 0] = pids.map((pid, i) => (processorTimeMs(pid) - (before[i] ?? 0)) / seconds / 10);
    return { name, ours, reference, unit: '%', aim };
  }

  async function openFilm() {
    const film = makeMedia(join(folder, 'film.webm'), { seconds: FILM_SECONDS, size: '1280x720' });
    const about = JSON.stringify({ mime: 'video/webm', quality: 'compact', width: 1280, height: 720 });
    const { id, staging } = await program.evaluate<BegunRecording>(`murri.beginRecording(${about})`);
    // The finished film takes the place of recorded data, so it must be there before
    // finishRecording is called.
    await copyFile(film, staging);
    const finish = JSON.stringify({ id, durationMs: FILM_SECONDS * 1000, title: 'Film' });
    await program.evaluate(`murri.finishRecording(${finish}).then(() => location.reload())`);
    // A click returns undefined, so true tells the loop that it has happened.
    await program.until(() => program.evaluate(`document.querySelector('.cover').click() ?? true`), 60_000);
  }

  try {
    await program.until(() => program.evaluate('murri.whisperStatus().then(({ ready }) => ready)'), 60_000);
    const library = await atRest('Processor time while idle, library visible (bare browser)');
    await openFilm();
    await program.until(() => program.evaluate(`document.querySelector('video').play().then(() => true)`), 60_000);
    // The film is 20 s long, so after 3 s it is paused in the middle and hasn't ended.
    await wait(3_000);
    await program.evaluate(`document.querySelector('video').pause()`);
    const film = await atRest('  with a paused film visible');
    await program.closeWindow();
    const tray = await atRest('  in the tray', 'at most 1 % more');
    return [library, film, tray];
  } finally {
    await bare.close();
    await running.close();
  }
}
