import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Settings } from '../../core/settings-values';
import { createPriority } from '../../speech/speech-priority';
import { childModule } from '../../tests/child-module';
import { createModelManager } from '../models/model-manager';
import { createOnDeviceModels } from '../models/on-device-models';
import type { ChatMessage } from '../prompt-rules';
import { createLocalRunner } from './local-runner';
import { MODEL_BUSY, MODEL_LOAD_SLOW, MODEL_RUN_SLOW, type ModelRunner } from './model-runner';

const GIB = 1024 ** 3;
const SETTINGS = { localModelId: 'fast', tavloAiOn: true, workOffline: false } as Settings;
const TITLE: ChatMessage[] = [{ role: 'user', content: 'Give the meeting a title.' }];

const userData = mkdtempSync(join(tmpdir(), 'runner-'));
let processModule: Awaited<ReturnType<typeof childModule>>;
let runner: ReturnType<typeof createLocalRunner> | undefined;

beforeAll(async () => {
  processModule = await childModule('summarise/runner/model-worker.ts');
  mkdirSync(join(userData, 'models'));
  for (const tier of ['fast', 'accurate']) {
    cpSync('tests/models/notes/test-notes.gguf', join(userData, 'models', `test-${tier}.gguf`));
  }
});
afterEach(async () => {
  await runner?.disposeRunner();
  await vi.waitFor(() => expect(modelProcesses()).toEqual([]));
});
afterAll(() => {
  processModule.remove();
  rmSync(userData, { recursive: true });
});

function runnerHere(given: Partial<Parameters<typeof createLocalRunner>[0]> = {}) {
  const places = { userData, testModels: '' };
  runner = createLocalRunner({
    tiers: createOnDeviceModels({ ...places, keepBoth: () => true }),
    others: createModelManager(places),
    threads: () => 1,
    totalBytes: 16 * GIB,
    environment: { TAVLO_LITE_GPU_LAYERS: '0' },
    processModule: processModule.path,
    ...given,
  });
  return runner;
}

async function runOf({ availableRunner }: ReturnType<typeof createLocalRunner>, settings = SETTINGS) {
  const available = await availableRunner(settings);
  if (!available) throw new Error('There is no runner.');
  return available.run;
}

/** Returns the ids of the model processes that this test has started. */
function modelProcesses(): number[] {
  const list = execFileSync('ps', ['--ppid', String(process.pid), '-o', 'pid=,comm='], { encoding: 'utf8' });
  return list.split('\n').flatMap((line) => (line.includes('Tavlo-Notes') ? [Number.parseInt(line, 10)] : []));
}

/** Makes the model write until it is stopped. Resolves with its first words. */
function talkOnAndOn(run: ModelRunner, options = {}): Promise<{ answer: Promise<string> }> {
  const schema = { type: 'array', items: { type: 'string' }, minItems: 500 };
  return new Promise((begun) => {
    const answer = run(TITLE, { maxTokens: 1500, schema, onTextChunk: () => begun({ answer }), ...options });
    answer.catch(() => {});
  });
}

test('shares one model between all callers, who take turns and get useful answers', async () => {
  const { availableRunner, isLoaded } = runnerHere();
  const [first, second] = await Promise.all([availableRunner(SETTINGS), availableRunner(SETTINGS)]);
  expect([modelProcesses().length, isLoaded('test-fast.gguf'), first?.model.id]).toEqual([1, true, 'fast']);
  if (!first || !second) throw new Error('There is no runner.');

  const schema = { type: 'object', properties: { title: { type: 'string', maxLength: 40 } }, required: ['title'] };
  const deletion = new AbortController();
  const { answer } = await talkOnAndOn(first.run, { signal: deletion.signal });
  await expect(second.run(TITLE, { acquireTimeoutMs: 100 })).rejects.toMatchObject({
    code: 'TIMEOUT',
    message: MODEL_BUSY,
  });
  const waiting = second.run(TITLE, { schema, maxTokens: 60 });
  deletion.abort(new Error('The recording is gone.'));
  await expect(answer).rejects.toThrow('The recording is gone.');
  expect(JSON.parse(await waiting)).toMatchObject({ title: expect.any(String) });
  await expect(first.run(TITLE, { timeoutMs: 1 })).rejects.toThrow(MODEL_RUN_SLOW);

  expect(await first.run.countTokens('Dana will send the budget.')).toBeGreaterThan(4);
  const tooLong = [{ role: 'user' as const, content: 'budget '.repeat(2000) }];
  await expect(first.run(tooLong)).rejects.toThrow('too long prompt');
});

test('loses only the current answer when the process of the model dies', async () => {
  const here = runnerHere();
  const run = await runOf(here);
  const { answer } = await talkOnAndOn(run);
  process.kill(modelProcesses()[0] ?? 0, 'SIGSEGV');
  await expect(answer).rejects.toThrow('On-device AI stopped unexpectedly.');
  expect(await run(TITLE, { maxTokens: 20 })).not.toBe('');
});

test('ends a model that hangs after its request is cancelled, and answers the other requests', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const here = runnerHere();
  const deletion = new AbortController();
  const unwanted = await here.availableRunner(SETTINGS, { signal: deletion.signal });
  const run = await runOf(here);
  const { answer } = await talkOnAndOn(unwanted?.run ?? run);
  process.kill(modelProcesses()[0] ?? 0, 'SIGSTOP');
  const wanted = run(TITLE, { maxTokens: 20 });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  deletion.abort(new Error('The recording is gone.'));
  await expect(answer).rejects.toThrow('The recording is gone.');
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect(await wanted).not.toBe('');
});

test.each([
  ['does not load', 100_000],
  ['writes nothing', 2_000_000],
])('deletes a damaged model that %s, so that it can be downloaded again', async (_, from) => {
  const places = { userData: join(userData, 'damaged'), testModels: '' };
  mkdirSync(join(places.userData, 'models'), { recursive: true });
  const damaged = readFileSync('tests/models/notes/test-notes.gguf').fill(0, from, from + 64_000);
  writeFileSync(join(places.userData, 'models', 'test-fast.gguf'), damaged);
  const tiers = createOnDeviceModels(places);
  expect(tiers.isPresent('fast')).toBe(true);
  await runOf(runnerHere({ tiers })).then(
    (run) => run(TITLE, { maxTokens: 20 }),
    () => {},
  );
  await vi.waitFor(() => expect(tiers.isPresent('fast')).toBe(false));
});

test('keeps a model while it is in use, and never has two in memory', async () => {
  const here = runnerHere();
  const run = await runOf(here);
  await run.during(async () => {
    await here.disposeRunner();
    expect(await run(TITLE, { maxTokens: 20 })).not.toBe('');
    // A caller who has chosen another model meanwhile gets the one in use.
    expect(await here.availableRunner({ ...SETTINGS, localModelId: 'accurate' })).toMatchObject({
      model: { id: 'fast' },
    });
    expect(modelProcesses()).toHaveLength(1);
  });
  expect(modelProcesses()).toEqual([]);

  await expect(here.availableRunner(SETTINGS, { limitMs: 1 })).rejects.toThrow(MODEL_LOAD_SLOW);
  expect(here.isLoaded('test-fast.gguf')).toBe(false);
  await here.preloadLiteRunner({ ...SETTINGS, localModelId: 'accurate' });
  expect([here.isLoaded('test-accurate.gguf'), modelProcesses().length]).toEqual([true, 1]);
  expect(await run(TITLE, { maxTokens: 20 })).not.toBe('');
  expect([here.isLoaded('test-accurate.gguf'), modelProcesses().length]).toEqual([false, 1]);
});

test('frees the memory for a recording on a small machine, and answers after it', async () => {
  const priority = createPriority();
  const here = runnerHere({ totalBytes: 8 * GIB, captureWatch: priority });
  const run = await runOf(here);
  const { answer } = await talkOnAndOn(run, { maxTokens: 50 });
  const endRecording = priority.captureBegins();
  await here.makeRoom();
  expect([modelProcesses(), await here.availableRunner(SETTINGS)]).toEqual([[], null]);
  endRecording();
  expect(await answer).not.toBe('');
});
