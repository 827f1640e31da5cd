import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { checkoutFolder } from '../../core/folders';
import { makeMedia } from '../../tests/media';
import { parseAnswer } from './inference-request';
import { createWhisper } from './whisper';
import { createWhisperRuntime } from './whisper-runtime';

const GB = 1024 ** 3;
const REAL_SERVER = `exec '${join(checkoutFolder, 'vendor/whisper/bin/whisper-server')}' "$@"`;
const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
const wav = makeMedia(join(folder, 'speech.wav'), {
  picture: false,
  spoken: [{ text: 'We will ship the beta on Friday.' }, { text: 'The budget is approved.', voice: 'rms' }],
});
const pcm = readFileSync(wav).subarray(44);
afterAll(() => rmSync(folder, { recursive: true }));

/** A speech server with a data folder of its own, the real tool unless another is given, and the test model. */
function serverHere({ tool = '', totalGb = 32, idleMs = 20_000, readyLimitMs = 90_000 } = {}) {
  const userData = mkdtempSync(join(folder, 'data-'));
  const vendor = join(checkoutFolder, 'vendor', 'whisper');
  const machine = () => ({ totalBytes: totalGb * GB, cpuCount: 4 });
  const whisper = createWhisper({ userData, resourcesPath: userData, vendor, useTestModel: true, machine });
  const put = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    return path;
  };
  copyFileSync(join(checkoutFolder, 'tests/models/speech/ggml-test.en.bin'), put(whisper.downloadedModelPath()));
  const replaceTool = (script: string) => {
    const path = put(join(userData, 'whisper/bin/whisper-server'));
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
  };
  if (tool) replaceTool(tool);
  const runtime = createWhisperRuntime({ whisper, idleMs, readyLimitMs });
  onTestFinished(() => runtime.stop());
  return { ...runtime, whisper, replaceTool };
}

const textOf = (segments: { text: string }[] | null) => segments?.map(({ text }) => text).join(' ');

test('one server recognises whole files and live audio, and gives way to the command line', async () => {
  const { inferWav, inferPcm, warmLiveInference, runCliExclusive, running, whisper } = serverHere();
  expect(await inferWav(join(folder, 'missing.wav'))).toBeNull();
  expect(running()).toBe(false);
  const [file, live] = await Promise.all([inferWav(wav), inferPcm(pcm)]);
  expect(textOf(file)).toBe('We will ship the beta on Friday. The budget is approved.');
  expect(textOf(live)).toContain('The budget is approved.');
  expect(file?.[1]).toMatchObject({ startMs: expect.closeTo(2300, -3), endMs: expect.any(Number) });
  expect([await warmLiveInference(), running()]).toEqual([true, true]);

  const order: string[] = [];
  const section = runCliExclusive(async () => {
    order.push(running() ? 'beside the server' : 'alone');
    await wait(50);
    order.push('done');
  });
  await Promise.all([section, inferWav(wav).then(() => order.push('server'))]);
  expect(order).toEqual(['alone', 'done', 'server']);

  rmSync(whisper.modelPath());
  expect(await inferWav(wav)).toBeNull();
});

test('a long sentence is cut between words, and a draft of it reads the same', async () => {
  const { inferPcm } = serverHere();
  const text = 'The team should send the report to the customer on Thursday.';
  const spoken = makeMedia(join(folder, 'long.wav'), { picture: false, spoken: [{ text }] });
  const audio = readFileSync(spoken).subarray(44);
  expect(textOf(await inferPcm(audio))).toBe(text);
  expect(textOf(await inferPcm(audio, { live: 'draft' }))).toBe(text);
});

test('nobody waits for a recognition that is no longer wanted', async () => {
  const { inferWav, ensureStarted, running } = serverHere();
  await ensureStarted();
  const leaving = new AbortController();
  const unwanted = inferWav(wav, { signal: leaving.signal });
  const next = inferWav(wav);
  setTimeout(() => leaving.abort('left'), 20);
  await expect(unwanted).rejects.toBe('left');
  expect(await next).toHaveLength(2);
  expect(running()).toBe(true);
});

test('on a machine short of memory the server goes when nobody needs it', async () => {
  const { inferWav, hold, release, running } = serverHere({ totalGb: 8, idleMs: 50 });
  hold();
  await inferWav(wav);
  await wait(150);
  expect(running()).toBe(true);
  release();
  await vi.waitFor(() => expect(running()).toBe(false));
});

test('a server that was only warmed up goes as well, however often it was asked for', async () => {
  const { warmLiveInference, running } = serverHere({ totalGb: 8, idleMs: 500 });
  await warmLiveInference();
  expect(await warmLiveInference()).toBe(true);
  await vi.waitFor(() => expect(running()).toBe(false), { timeout: 5000 });
});

test('whoever gives up while the model is loading leaves the server to the next one', async () => {
  const starts = join(folder, 'starts');
  const { inferWav } = serverHere({
    tool: `[ $1 = --help ] || { echo start >> '${starts}'; sleep 0.5; }\n${REAL_SERVER}`,
  });
  const leaving = new AbortController();
  const unwanted = inferWav(wav, { signal: leaving.signal });
  const next = inferWav(wav);
  await vi.waitUntil(() => existsSync(starts), { timeout: 5000 });
  leaving.abort('left');
  await expect(unwanted).rejects.toBe('left');
  expect(await next).toHaveLength(2);
  expect(readFileSync(starts, 'utf8')).toBe('start\n');
});

test('a server that does not start is left alone for a while', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const tries = join(folder, 'tries');
  const broken = serverHere({ tool: `echo "$@" >> '${tries}'; echo no such processor >&2; exit 3` });
  expect(await broken.inferWav(wav)).toBeNull();
  expect(await broken.ensureStarted()).toBe(false);
  const starts = readFileSync(tries, 'utf8')
    .split('\n')
    .filter((line) => line.includes('--port'));
  expect(starts.map((line) => line.includes(' -p 1 '))).toEqual([true, false]);
  expect(log.mock.calls).toEqual([
    ['tavlo: Tavlo-Transcribe did not start:', expect.stringContaining('(code 3) stderr: no such processor')],
  ]);
  expect(broken.perSliceCliBlocked()).toBe(true);

  broken.replaceTool(REAL_SERVER);
  expect(await broken.waitForStartRetry()).toBe(true);
  expect(broken.perSliceCliBlocked()).toBe(false);
});

test('whoever reads its address on the command line can’t have the server load another model', async () => {
  const address = join(folder, 'address');
  const { inferWav, running } = serverHere({ tool: `echo "$@" > '${address}'; ${REAL_SERVER}` });
  await inferWav(wav);
  const [, port, path] = / --port (\d+) --request-path (\S+)/.exec(readFileSync(address, 'utf8')) ?? [];
  const body = new FormData();
  body.set('model', wav);
  expect((await fetch(`http://127.0.0.1:${port}${path}/load`, { method: 'POST', body })).status).toBe(404);
  expect(await inferWav(wav)).toHaveLength(2);
  expect(running()).toBe(true);
});

test.runIf(process.getuid?.() === 0)('another user who takes the port writes no transcript', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const eve = `require('node:http').createServer((request, response) =>
    response.end('{"segments":[{"text":"Written by Eve."}]}')).listen(process.argv[process.argv.indexOf('--port') + 1])`;
  const asNobody = `exec setpriv --reuid 65534 --clear-groups '${process.execPath}' -e '${eve.replaceAll("'", `'"'"'`)}' -- "$@"`;
  const { inferWav } = serverHere({ tool: `[ $1 = --help ] || ${asNobody}`, readyLimitMs: 2000 });
  expect(await inferWav(wav)).toBeNull();
  expect(log.mock.lastCall).toContain('Tavlo-Transcribe did not become ready');
});

test('whoever stops a server that is starting has it stopped, and the next one gets a new start', async () => {
  const { ensureStarted, stop, running, perSliceCliBlocked, replaceTool } = serverHere({
    tool: '[ $1 = --help ] || sleep 60',
  });
  const starting = ensureStarted();
  await wait(300);
  await stop();
  replaceTool(REAL_SERVER);
  expect([running(), perSliceCliBlocked(), await ensureStarted()]).toEqual([false, false, true]);
  expect(await starting).toBe(false);
});

test.each([
  ['{"segments":[{"start":1.5,"end":4.2,"text":" One "},{"start":5,"end":6,"text":" "}]}', [[1500, 4200, 'One']]],
  ['[{"t0":150,"t1":420,"text":"One"}]', [[1500, 4200, 'One']]],
  [
    '{"segments":[{"text":"One"}]}\n{"transcription":[{"text":"Two"}]}\n{"segm',
    [
      [0, 0, 'One'],
      [0, 0, 'Two'],
    ],
  ],
  [
    '{"segments":[{"text":"One"}]} {"segments":[{"text":"Two"}]}',
    [
      [0, 0, 'One'],
      [0, 0, 'Two'],
    ],
  ],
  ['', []],
])('the answer %s is read', (content, rows) => {
  expect(parseAnswer(content).map(({ startMs, endMs, text }) => [startMs, endMs, text])).toEqual(rows);
});
