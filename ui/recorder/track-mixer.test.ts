import { build } from 'esbuild';
import type { Browser } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { openBrowser } from '../../tests/browser';
import type { createTrackMixer as CreateTrackMixer } from './track-mixer';

declare const createTrackMixer: typeof CreateTrackMixer;

let browser: Browser;
beforeAll(async () => {
  browser = await openBrowser(['--autoplay-policy=no-user-gesture-required']);
});
afterAll(() => browser?.close());

test('loses no sound while the page is busy for seconds', async () => {
  const contents = `import { createTrackMixer } from './track-mixer'; Object.assign(window, { createTrackMixer })`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: __dirname, loader: 'ts' },
    bundle: true,
    format: 'iife',
    write: false,
  });
  const page = await browser.newPage();
  await page.addScriptTag({ content: outputFiles[0]?.text });
  const silentMs = await page.evaluate(async () => {
    const context = new AudioContext();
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
