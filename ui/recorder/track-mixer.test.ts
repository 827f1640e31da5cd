import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { openBrowser } from '../../tests/browser';
import { startSpeakers } from '../../tests/desktop';
import { makeMedia } from '../../tests/media';
import type { createTrackMixer as CreateTrackMixer } from './track-mixer';

declare const createTrackMixer: typeof CreateTrackMixer;

const run = promisify(execFile);
const folder = mkdtempSync(join(tmpdir(), 'tavlo-mixer-'));
let soundServer: Awaited<ReturnType<typeof startSpeakers>>;
let browser: Browser;
let page: Page;
beforeAll(async () => {
  soundServer = await startSpeakers();
  for (const [name, value] of Object.entries(soundServer.environment)) vi.stubEnv(name, value);
  await run('pactl', ['load-module', 'module-null-sink', 'sink_name=room']);
  await run('pactl', ['load-module', 'module-remap-source', 'source_name=desk', 'master=room.monitor']);
  await run('pactl', ['set-default-source', 'desk']);
  browser = await openBrowser(['--autoplay-policy=no-user-gesture-required']);
  const context = await browser.newContext({ permissions: ['microphone'] });
  page = await context.newPage();
  // Only secure pages may use a microphone.
  await page.route('http://localhost/', (route) => route.fulfill({ contentType: 'text/html', body: '' }));
  await page.goto('http://localhost/');
  const contents = `import { createTrackMixer } from './track-mixer'; Object.assign(window, { createTrackMixer })`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: __dirname, loader: 'ts' },
    bundle: true,
    format: 'iife',
    write: false,
  });
  await page.addScriptTag({ content: outputFiles[0]?.text });
});
afterAll(async () => {
  await browser?.close();
  await soundServer?.stop();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test('loses no sound while the page is busy for seconds', async () => {
  const silentMs = await page.evaluate(async () => {
    // With real speakers, a busy sound server would interrupt the tone itself.
    const withoutSpeakers = { latencyHint: 'interactive', sinkId: { type: 'none' } } as const;
    const context = new AudioContext(withoutSpeakers);
    const microphone = context.createMediaStreamDestination();
    const tone = new OscillatorNode(context);
    tone.connect(microphone);
    tone.start();
    let silent = 0;
    let longest = 0;
    let isHeard = false;
    const hearing = createTrackMixer(({ planes: [plane = []] }) => {
      for (const sample of plane) {
        silent = Math.abs(sample) > 0.001 ? 0 : silent + 1;
        isHeard ||= silent === 0;
        if (isHeard) longest = Math.max(longest, silent);
      }
    });
    const [track] = microphone.stream.getTracks();
    hearing.listen('microphone', track as MediaStreamTrack);
    const wait = (ms: number) => new Promise((later) => setTimeout(later, ms));
    await wait(1_000);
    for (const end = performance.now() + 4_000; performance.now() < end; );
    await wait(500);
    await hearing.finish(performance.now());
    hearing.close();
    return (longest * 1_000) / 48_000;
  });
  // On a busy computer, the browser itself loses some sound.
  expect(silentMs).toBeLessThan(500);
});

test('begins although a device was unplugged just before', async () => {
  await page.evaluate(() => {
    const [track] = new AudioContext().createMediaStreamDestination().stream.getTracks() as [MediaStreamTrack];
    track.stop();
    const hearing = createTrackMixer(() => {});
    hearing.listen('system 0', track);
    hearing.close();
  });
});

/** Returns how loud each side of the microphone is, in decibels, in every hundredth of a second with sound. */
async function levelsOf(speech: string, processing: boolean): Promise<[left: number, right: number][]> {
  await page.evaluate(async (on) => {
    const audio = { noiseSuppression: on, echoCancellation: on, autoGainControl: on };
    const [track] = (await navigator.mediaDevices.getUserMedia({ audio })).getTracks();
    const pieces: Float32Array[][] = [];
    const hearing = createTrackMixer(({ planes }) => pieces.push(planes));
    hearing.listen('microphone', track as MediaStreamTrack);
    Object.assign(window, {
      async endListening() {
        await hearing.finish(performance.now());
        hearing.close();
        track?.stop();
        const [left = [], right = []] = [0, 1].map((side) => pieces.flatMap((planes) => [...(planes[side] ?? [])]));
        const levelAt = (plane: number[], at: number) => {
          const power = plane.slice(at, at + 480).reduce((sum, sample) => sum + sample ** 2, 0) / 480;
          return 10 * Math.log10(power + 1e-12);
        };
        const levels = left.flatMap((_, at) => (at % 480 === 0 ? [[levelAt(left, at), levelAt(right, at)]] : []));
        return levels.filter((level) => Math.max(...level) > -50);
      },
    });
  }, processing);
  await run('paplay', ['--device=room', speech]);
  return page.evaluate('endListening()');
}

const TALK = [
  'Good morning everybody and welcome to the lesson. Today we talk about the budget and the plan.',
  'Then we look at the numbers and decide what to do. After that we practise the second piece together.',
].map((text) => ({ text }));

/** Returns the mean level of some moments of the left side. */
const loudness = (levels: number[][]) =>
  10 * Math.log10(levels.reduce((sum, [left = 0]) => sum + 10 ** (left / 10), 0) / levels.length);

test('records the first words of a user about as loud as the rest', async () => {
  const speech = makeMedia(join(folder, 'talk.wav'), { picture: false, spoken: TALK, also: ['-af', 'volume=-8dB'] });
  const levels = await levelsOf(speech, true);
  const louder = loudness(levels.slice(0, 150)) - loudness(levels.slice(500));
  expect(louder).toBeGreaterThan(-2);
  expect(louder).toBeLessThan(9);
});

test('records a microphone in the first of two inputs on both sides', async () => {
  const also = ['-af', 'volume=-8dB,pan=stereo|c0=c0', '-ac', '2'];
  const speech = makeMedia(join(folder, 'left.wav'), { picture: false, spoken: TALK.slice(0, 1), also });
  const levels = await levelsOf(speech, false);
  expect(levels.length).toBeGreaterThan(100);
  for (const [left, right] of levels.slice(5)) expect(right).toBeCloseTo(left, 1);
});
