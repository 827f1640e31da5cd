/*
 * Records an animated, beeping scene with the program and with FFmpeg, and turns both into figures
 * that can be compared. The scene runs in a browser window on the program's display, while
 * listeners in the program's page collect phases and the finished recording in globals that begin
 * resets and end reads. Each of the program's recordings therefore goes through begin, a measured
 * wait and end, one at a time. The beeps are noted during the first two recordings, whose files
 * are then read for the delays of picture and sound.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { QUALITY_PRESETS } from '../../capture/quality-presets';
import type { RecordingQuality } from '../../core/settings-values';
import { startSpeakers } from '../../tests/desktop';
import { openBareWindow } from './bare-window';
import type { Extent, Figure } from './measure';
import { processorTimeMs } from './processor-time';
import { frameTimes, readScene } from './recorded-file';
import { clockDelayMs, countdownSeen, hearBeeps, movePointer, SCENE, SCENE_SIZE } from './recorded-scene';
import { openProgram } from './running-program';
import { storeTwoHours } from './two-hours';

/** An older clock isn't the scene's clock, but something else on the screen. */
const SHOWN_WITHIN_MS = 2_000;

type Phase = [phase: string, at: number];

/** Records the same screen and sound with FFmpeg, in the same size and with the same rates. */
async function recordWithFfmpeg(
  display: string,
  file: string,
  environment: Record<string, string>,
  { quality, seconds }: Capture,
) {
  const { maxWidth, fps, videoBitsPerSecond, audioBitsPerSecond } = QUALITY_PRESETS[quality];
  const recorder = spawn(
    'ffmpeg',
    [
      ...['-v', 'error', '-stats', '-y'],
      ...['-f', 'x11grab', '-framerate', fps, '-video_size', `${SCENE_SIZE.width}x${SCENE_SIZE.height}`, '-i', display],
      ...['-f', 'pulse', '-i', '@DEFAULT_MONITOR@'],
      // Keeps the time at which each frame was captured, as in Tavlo's recordings.
      ...['-fps_mode', 'passthrough', '-vf', `scale=${maxWidth}:-2`],
      ...['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-b:v', videoBitsPerSecond],
      ...['-c:a', 'aac', '-b:a', audioBitsPerSecond, file],
    ].map(String),
    { env: { ...process.env, ...environment }, stdio: ['pipe', 'ignore', 'pipe'] },
  );
  // Waits for the first counted frame, so that FFmpeg's start isn't measured. The output is
  // gathered because a count may arrive in pieces, and it also explains the failure if FFmpeg
  // exits early. An exit after the first frame changes nothing here, as the promise is already
  // settled.
  await new Promise<void>((resolve, reject) => {
    let said = '';
    recorder.stderr?.on('data', (text) => {
      said += text;
      if (/frame=\s*[1-9]/.test(said)) resolve();
    });
    recorder.once('exit', () => reject(new Error(`FFmpeg did not record: ${said}`)));
  });
  // This is a little later than the real start, but readScene uses it only to find the nearest
  // beep. Beeps are 2048 ms apart, so an error of less than about a second does no harm.
  const startedAt = Date.now();
  const before = processorTimeMs(recorder.pid ?? 0);
  await wait(seconds * 1000);
  const processorMs = processorTimeMs(recorder.pid ?? 0) - before;
  const stopped = performance.now();
  // FFmpeg ends the file properly when it reads q, while killing it could leave an MP4 without its
  // index.
  recorder.stdin?.end('q');
  await once(recorder, 'exit');
  // Milliseconds per second, divided by 10, are percent of one core: 6000 ms in 60 s give 10.
  // Several busy cores can give more than 100.
  return { startedAt, stopMs: performance.now() - stopped, processorPercent: processorMs / seconds / 10 };
}

/**
 * The seconds are the measured time after the start, so the file gets a bit longer, and
 * recordInSight uses them twice.
 */
type Capture = { quality: RecordingQuality; seconds: number };

export async function measureRecording({ brief, hour }: Extent): Promise<Figure[]> {
  const long: Capture = { quality: 'balanced', seconds: hour ? 3600 : brief ? 20 : 300 };
  const usual: Capture = { quality: 'compact', seconds: brief ? 10 : 60 };
  const speakers = await startSpeakers();
  const size = `${SCENE_SIZE.width}x${SCENE_SIZE.height}`;
  const running = await openProgram({ size, environment: speakers.environment });
  const { program, folder, display } = running;
  const scene = join(folder, 'scene.html');
  writeFileSync(scene, SCENE);
  const window = openBareWindow(pathToFileURL(scene).href, join(folder, 'scene'), {
    flags: ['--kiosk', `--window-size=${size.replace('x', ',')}`, '--window-position=0,0'],
    environment: speakers.environment,
  });

  async function begin({ quality }: Capture) {
    await program.until(() => program.evaluate('!!document.querySelector(".record")'));
    await program.evaluate(`murri.setSettings({ quality: '${quality}' })`);
    // The listeners write to these globals, so they must be reset before each start. Otherwise, an
    // old phase or path would look like the new recording's.
    await program.evaluate('void Object.assign(window, { phases: [], finished: null })');
    await program.evaluate('document.querySelector(".record").click()');
    await program.until(() => program.evaluate('!!document.querySelector(".source-tile.on")'));
    // Begins to watch before the click, so that the countdown can't appear unnoticed. The promise
    // is awaited only after the recording has begun, but its time is taken when the countdown is
    // seen.
    const seen = countdownSeen(display.name).then(Date.now);
    await program.click('Start recording');
    const clicked = Date.now();
    await program.until(async () => (await phases()).some(([phase]) => phase === 'recording'), 60_000);
    // A Map keeps the last value of a key, so the reversed list gives the first time of
    // 'preparing': with preparing at 100, recording at 300 and preparing at 500, zero is 100.
    // Without such a phase it is 0.
    return {
      countdownMs: (await seen) - clicked,
      zero: new Map([...(await phases())].reverse()).get('preparing') ?? 0,
    };
  }
  const phases = () => program.evaluate<Phase[]>('phases');

  async function end() {
    await program.evaluate(`murri.sendRecorderControl('stop')`);
    return program.until(() => program.evaluate<string>('finished?.video_path'), 120_000);
  }

  async function processorPercentFor(seconds: number) {
    const before = processorTimeMs(program.pid() ?? 0);
    await wait(seconds * 1000);
    return (processorTimeMs(program.pid() ?? 0) - before) / seconds / 10;
  }

  async function record(capture: Capture) {
    const begun = await begin(capture);
    const processorPercent = await processorPercentFor(capture.seconds);
    const stopped = Date.now();
    const path = await end();
    // The library soon replaces this file with an MP4.
    const file = join(folder, `${capture.quality}${extname(path)}`);
    // A second name for the same data outlives the first one, and needs no time for copying, which
    // would count in playableMs.
    linkSync(path, file);
    const frames = await frameTimes(file);
    return { ...begun, file, ...frames, processorPercent, playableMs: Date.now() - stopped };
  }

  /**
   * Makes a single recording, first with the main window hidden, then with the main window visible, which shows what is
   * being recorded.
   */
  async function recordInSight(capture: Capture) {
    await begin(capture);
    const away = await processorPercentFor(capture.seconds);
    await program.startSecondCopy();
    // Waits for the first image, because the window doesn't do the work that inSight measures
    // until then.
    await program.until(() => program.evaluate('!!document.querySelector(".live-mirror img[src]")'));
    const inSight = await processorPercentFor(capture.seconds);
    await end();
    return { away, inSight };
  }

  async function reference(capture: Capture) {
    const file = join(folder, `reference-${capture.quality}.mp4`);
    const measured = await recordWithFfmpeg(display.name, file, speakers.environment, capture);
    return { file, ...measured, ...(await frameTimes(file)) };
  }

  try {
    await program.until(() => program.evaluate('!!window.murri'));
    await program.evaluate(`void murri.onRecorderStatus(({ phase }) => phase && phases.push([phase, Date.now()]))`);
    await program.evaluate(`void murri.onRecordingFinished((recording) => { finished = recording; })`);
    // A busy computer takes a while to show the scene, and then a while longer to settle down.
    await program.until(async () => (await clockDelayMs(display.name)) < SHOWN_WITHIN_MS, 60_000);
    await wait(3_000);
    const delayBefore = await clockDelayMs(display.name);
    // Must begin before the first recording and end after the reference, because readScene looks
    // up the beeps of both files in this list.
    const endHearing = hearBeeps(speakers.environment);
    const ours = await record(long);
    const delayAfter = await clockDelayMs(display.name);
    // Uses the quality of the long recording, but only the usual length, such as 60 s instead of
    // 300.
    const theirs = await reference({ ...long, seconds: usual.seconds });
    const beeps = endHearing();
    const film = await readScene({ file: ours.file, startedAt: ours.zero, beeps });
    const filmOfTheirs = await readScene({ ...theirs, beeps });
    const endMs = long.seconds * 1000;
    // The first and the last quarter are compared to reveal drift: for 300 s, these are 0 to 75 s
    // and 225 to 300 s. Even the 20 s of a brief run leave 5 s, enough for two beeps. In a part
    // without beeps, soundAfterPictureMs throws.
    const partMs = endMs / 4;

    // The pointer moves until its process group is killed, so finally ends this even if the
    // recording fails.
    const restHand = movePointer(display.name);
    const moving = await record(usual).finally(restHand);
    const restAgain = movePointer(display.name);
    const movingTheirs = await reference(usual).finally(restAgain);
    const { away, inSight } = await recordInSight(usual);
    // This comes last, because long recordings are converted in the background.
    const twoHoursMs = await storeTwoHours(program, ours.file);

    return [
      { name: 'From "Start recording" to the countdown', ours: ours.countdownMs, unit: 'ms', aim: '≤ 500 ms' },
      {
        name: 'From the end of the countdown to the first frame',
        ours: film.firstPictureAfterMs(ours.zero, delayBefore),
        unit: 'ms',
        aim: '≤ 100 ms',
      },
      {
        name: 'From the end of the countdown to the first sound',
        ours: film.firstSoundAfterMs(ours.zero, delayBefore),
        unit: 'ms',
        aim: '≤ 100 ms',
      },
      {
        name: 'Processor time while recording (FFmpeg)',
        ours: ours.processorPercent,
        reference: theirs.processorPercent,
        unit: '%',
        aim: '≤ 1.2',
      },
      {
        name: '  in the usual quality, with a moving pointer',
        ours: moving.processorPercent,
        reference: movingTheirs.processorPercent,
        unit: '%',
      },
      {
        name: '  with the main window visible (hidden)',
        ours: inSight,
        reference: away,
        unit: '%',
      },
      {
        name: 'Dropped frames (FFmpeg)',
        ours: ours.droppedPercent,
        reference: theirs.droppedPercent,
        unit: '%',
        aim: '≤ 1',
      },
      {
        name: '  in the usual quality, with a moving pointer',
        ours: moving.droppedPercent,
        reference: movingTheirs.droppedPercent,
        unit: '%',
        aim: '≤ 1',
      },
      {
        name: 'Jitter of the frames (FFmpeg)',
        ours: ours.jitterMs,
        reference: theirs.jitterMs,
        unit: 'ms',
        aim: '≤ 5 ms',
      },
      {
        name: 'Sound behind the picture, at the start (FFmpeg)',
        ours: film.soundAfterPictureMs(0, partMs, delayBefore),
        reference: filmOfTheirs.soundAfterPictureMs(0, endMs, delayAfter),
        unit: 'ms',
        aim: '≤ 20 ms',
      },
      {
        name: `  after ${long.seconds} s`,
        ours: film.soundAfterPictureMs(endMs - partMs, endMs, delayAfter),
        unit: 'ms',
        aim: '≤ 20 ms',
      },
      {
        name: 'From Stop to a playable file (FFmpeg)',
        ours: moving.playableMs,
        reference: movingTheirs.stopMs,
        unit: 'ms',
        aim: '≤ 700 ms',
      },
      {
        name: '  after two hours, without the time to end the recorder',
        ours: twoHoursMs,
        unit: 'ms',
        aim: '≤ 14 s',
      },
    ];
  } finally {
    // The speakers stop last, because both the scene and the program were started with their
    // environment.
    await window.close();
    await running.close();
    await speakers.stop();
  }
}
