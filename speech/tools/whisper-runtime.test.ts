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

/**
 * Creates a speech server with its own data folder and the test model. Uses the real tool unless another one is given.
 */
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

test('transcribes files and live audio with one server, which makes room for the command line', async () => {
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

test('splits a long sentence between words, and returns the same text for a draft', async () => {
  const { inferPcm } = serverHere();
  const text = 'The team should send the report to the customer on Thursday.';
  const spoken = makeMedia(join(folder, 'long.wav'), { picture: false, spoken: [{ text }] });
  const audio = readFileSync(spoken).subarray(44);
  expect(textOf(await inferPcm(audio))).toBe(text);
  expect(textOf(await inferPcm(audio, { live: 'draft' }))).toBe(text);
});

test('does not wait for a transcription that was cancelled', async () => {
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

test('stops an unused server if the machine has little memory', async () => {
  const { inferWav, hold, release, running } = serverHere({ totalGb: 8, idleMs: 50 });
  hold();
  await inferWav(wav);
  await wait(150);
  expect(running()).toBe(true);
  release();
  await vi.waitFor(() => expect(running()).toBe(false));
});

test('also stops a server that was only warmed up, no matter how often', async () => {
  const { warmLiveInference, running } = serverHere({ totalGb: 8, idleMs: 500 });
  await warmLiveInference();
  expect(await warmLiveInference()).toBe(true);
  await vi.waitFor(() => expect(running()).toBe(false), { timeout: 5000 });
});

test('keeps a loading server for the next request when the first one is cancelled', async () => {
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

test('waits for a while before it starts a broken server again', async () => {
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

test('does not let others use the server, or load another model, even if they know its address', async () => {
  const address = join(folder, 'address');
  const { inferWav, running } = serverHere({ tool: `echo "$@" "$TAVLO_SERVER_KEY" > '${address}'; ${REAL_SERVER}` });
  await inferWav(wav);
  const known = / --port (\d+) --request-path (\S+) .* (\S+)\n/.exec(readFileSync(address, 'utf8'));
  const [, port, path, key = ''] = known ?? [];
  const ask = (what: string, headers = {}) => {
    const body = new FormData();
    for (const name of ['file', 'model']) body.set(name, new Blob([readFileSync(wav)]), wav);
    return fetch(`http://127.0.0.1:${port}${path}/${what}`, { method: 'POST', body, headers });
  };
  expect((await ask('inference')).status).toBe(404);
  expect((await ask('inference', { Authorization: key })).status).toBe(200);
  expect((await ask('load', { Authorization: key })).status).toBe(404);
  expect(await inferWav(wav)).toHaveLength(2);
  expect(running()).toBe(true);
});

test.runIf(process.getuid?.() === 0)('does not accept text from another user who has taken the port', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const eve = `require('node:http').createServer((request, response) =>
    response.end('{"segments":[{"text":"Written by Eve."}]}')).listen(process.argv[process.argv.indexOf('--port') + 1])`;
  const asNobody = `exec setpriv --reuid 65534 --clear-groups '${process.execPath}' -e '${eve.replaceAll("'", `'"'"'`)}' -- "$@"`;
  const { inferWav } = serverHere({ tool: `[ $1 = --help ] || ${asNobody}`, readyLimitMs: 2000 });
  expect(await inferWav(wav)).toBeNull();
  expect(log.mock.lastCall).toContain('Tavlo-Transcribe did not become ready');
});

test('stops a server that is still starting, and starts a new one for the next request', async () => {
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
])('parses the answer %s', (content, rows) => {
  expect(parseAnswer(content).map(({ startMs, endMs, text }) => [startMs, endMs, text])).toEqual(rows);
});
