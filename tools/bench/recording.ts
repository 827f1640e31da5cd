import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { linkSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { startSpeakers } from '../../tests/desktop';
import { openBareWindow } from './bare-window';
import type { Extent, Figure } from './measure';
import { processorTimeMs } from './processor-time';
import { frameTimes, soundAfterPictureMs } from './recorded-file';
import { openProgram } from './running-program';

const SIZE = { width: 1920, height: 1080 };

/** Something moves in every frame, something is always heard, and every two seconds it flashes and beeps at once. */
const SCENE = `<!doctype html><title>Scene</title>
<style>
  body { margin: 0; background: #dfe6f2; font: 28px sans-serif; overflow: hidden }
  i { position: absolute; width: 160px; height: 90px; border-radius: 12px }
  p { position: absolute; left: 40px; top: 140px; width: 1200px; line-height: 1.6 }
  #flash { position: absolute; left: 0; top: 0; width: 128px; height: 128px; background: #000 }
</style>
<p>${'Somebody explains what can be seen on this screen. '.repeat(30)}</p><div id="flash"></div>
<script>
  const boxes = Array.from({ length: 12 }, (_, index) => {
    const box = document.body.appendChild(document.createElement('i'));
    box.style.background = 'hsl(' + index * 30 + ' 70% 50%)';
    return box;
  });
  const sound = new AudioContext();
  const tone = (hertz, level) => {
    const gain = new GainNode(sound, { gain: level });
    const source = new OscillatorNode(sound, { frequency: hertz });
    source.connect(gain).connect(sound.destination);
    source.start();
    return gain.gain;
  };
  tone(220, 0.01);
  const beep = tone(1000, 0);
  let next = 2;
  let flashAt = Infinity;
  (function draw(now) {
    boxes.forEach((box, index) => {
      const turn = now / 900 + index;
      box.style.transform = 'translate(' + (900 + 800 * Math.sin(turn)) + 'px,' + (650 + 300 * Math.cos(turn * 1.3)) + 'px)';
    });
    if (sound.currentTime > next - 0.5) {
      beep.setValueAtTime(0.7, next);
      beep.setValueAtTime(0, next + 0.2);
      // When the beep leaves the speakers, on the clock of the pictures.
      const { contextTime, performanceTime } = sound.getOutputTimestamp();
      flashAt = performanceTime + (next - contextTime) * 1000;
      next += 2;
    }
    document.getElementById('flash').style.background = now >= flashAt && now < flashAt + 200 ? '#fff' : '#000';
    requestAnimationFrame(draw);
  })(0);
</script>`;

/** FFmpeg records the same screen and sound with the same rate and bits. */
async function recordWithFfmpeg(display: string, file: string, environment: Record<string, string>, seconds: number) {
  const asked = performance.now();
  const recorder = spawn(
    'ffmpeg',
    [
      ...['-v', 'error', '-stats', '-y'],
      ...['-f', 'x11grab', '-framerate', '30', '-video_size', `${SIZE.width}x${SIZE.height}`, '-i', display],
      ...['-f', 'pulse', '-i', '@DEFAULT_MONITOR@'],
      // Each picture at the time at which it was taken, as in a recording of ours.
      ...['-fps_mode', 'passthrough'],
      ...['-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p', '-b:v', '2800k'],
      ...['-c:a', 'aac', '-b:a', '128k', file],
    ],
    { env: { ...process.env, ...environment }, stdio: ['pipe', 'ignore', 'pipe'] },
  );
  await new Promise<void>((resolve, reject) => {
    let said = '';
    recorder.stderr.on('data', (text) => {
      said += text;
      if (/frame=\s*[1-9]/.test(said)) resolve();
    });
    recorder.once('exit', () => reject(new Error(`FFmpeg did not record: ${said}`)));
  });
  const startMs = performance.now() - asked;
  const before = processorTimeMs(recorder.pid ?? 0);
  await wait(seconds * 1000);
  const processorMs = processorTimeMs(recorder.pid ?? 0) - before;
  const stopped = performance.now();
  recorder.stdin.end('q');
  await once(recorder, 'exit');
  return { startMs, stopMs: performance.now() - stopped, processorPercent: processorMs / seconds / 10 };
}

type Phase = [phase: string, at: number];

export async function measureRecording({ brief }: Extent): Promise<Figure[]> {
  const seconds = brief ? 10 : 60;
  const takeSeconds = brief ? 20 : 300;
  const partSeconds = brief ? 8 : 30;
  const speakers = await startSpeakers();
  const running = await openProgram({ size: `${SIZE.width}x${SIZE.height}`, environment: speakers.environment });
  const { program, folder, display } = running;
  const scene = join(folder, 'scene.html');
  writeFileSync(scene, SCENE);
  const window = openBareWindow(pathToFileURL(scene).href, join(folder, 'scene'), {
    flags: ['--kiosk', `--window-size=${SIZE.width},${SIZE.height}`, '--window-position=0,0'],
    environment: speakers.environment,
  });
  try {
    await program.until(() => program.evaluate('!!document.querySelector(".record")'));
    await program.evaluate(`murri.setSettings({ quality: 'balanced' })`);
    await program.evaluate(`void Object.assign(window, { phases: [], finished: null })`);
    await program.evaluate(`void murri.onRecorderStatus(({ phase }) => phase && phases.push([phase, Date.now()]))`);
    await program.evaluate(`void murri.onRecordingFinished((recording) => { finished = recording; })`);
    const since = async (name: string) =>
      (await program.evaluate<Phase[]>('phases')).find(([phase]) => phase === name)?.[1];
    await wait(3_000);

    await program.evaluate('document.querySelector(".record").click()');
    await program.until(() => program.evaluate('!!document.querySelector(".source-tile.on")'));
    const clicked = Date.now();
    await program.click('Start recording');
    const live = (await program.until(() => since('recording'), 60_000)) ?? 0;
    const countdownMs = ((await since('preparing')) ?? 0) - ((await since('countdown')) ?? 0);

    const before = processorTimeMs(program.pid() ?? 0);
    await wait(seconds * 1000);
    const processorMs = processorTimeMs(program.pid() ?? 0) - before;
    await wait((takeSeconds - seconds) * 1000);

    const stopped = Date.now();
    await program.evaluate(`murri.sendRecorderControl('stop')`);
    const path = await program.until(() => program.evaluate<string>('finished?.video_path'), 120_000);
    // The library soon puts an MP4 in its place.
    const take = join(folder, `take${extname(path)}`);
    linkSync(path, take);
    const ours = await frameTimes(take);
    const playableMs = Date.now() - stopped;

    const file = join(folder, 'reference.mp4');
    const ffmpeg = await recordWithFfmpeg(display.name, file, speakers.environment, seconds);
    const theirs = await frameTimes(file);
    return [
      {
        name: 'Processor time while recording (FFmpeg)',
        ours: processorMs / seconds / 10,
        reference: ffmpeg.processorPercent,
        unit: '%',
        aim: '≤ 2',
      },
      {
        name: 'Dropped frames',
        ours: ours.droppedPercent,
        reference: theirs.droppedPercent,
        unit: '%',
        aim: '< 2 %',
      },
      { name: 'Jitter of the frames', ours: ours.jitterMs, reference: theirs.jitterMs, unit: 'ms' },
      {
        name: 'Sound after picture, at the start',
        ours: await soundAfterPictureMs(take, 0, partSeconds),
        unit: 'ms',
      },
      {
        name: `Sound after picture, after ${takeSeconds} s`,
        ours: await soundAfterPictureMs(take, takeSeconds - partSeconds, partSeconds),
        unit: 'ms',
      },
      {
        name: 'Click to recording, without the countdown',
        ours: live - clicked - countdownMs,
        reference: ffmpeg.startMs,
        unit: 'ms',
      },
      { name: 'Stop to a playable file', ours: playableMs, reference: ffmpeg.stopMs, unit: 'ms' },
    ];
  } finally {
    await window.close();
    await running.close();
    await speakers.stop();
  }
}
