import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { childModule } from '../../tests/child-module';
import { type LocalServices, startLocalServices } from '../../tools/services';
import { createSearchModelFiles } from '../search-model-files';
import type { AskMeeting } from './ask-meeting';
import { createSearchModel } from './search-model';

const folder = mkdtempSync(join(tmpdir(), 'search-model-'));
let services: LocalServices;
let processModule: Awaited<ReturnType<typeof childModule>>;
let model: ReturnType<typeof createSearchModel>;
let files: ReturnType<typeof createSearchModelFiles>;
let isRecording = false;

const createModel = () =>
  createSearchModel({
    files,
    settings: () => ({ semanticSearch: true }),
    isRecording: () => isRecording,
    threads: () => 1,
    processModule: processModule.path,
  });

beforeAll(async () => {
  const ports = { accountApi: 0, webConsole: 0, hostedAi: 0, hostedAuth: 0, modelHub: 0 };
  services = await startLocalServices({ folder: join(folder, 'services'), ports });
  processModule = await childModule('ai/ask/search-model-worker.ts');
  files = createSearchModelFiles({ userData: folder, testModels: services.addresses.modelHub });
  model = createModel();
  expect(model.similaritiesUntil(new AbortController().signal)).toBeNull();
  await files.download({});
});
afterAll(async () => {
  model?.free();
  processModule?.remove();
  await services?.close();
  rmSync(folder, { recursive: true });
});

const MEETINGS = [
  { id: 'money', summary: 'The budget is approved.' },
  { id: 'launch', summary: 'We ship the beta on Friday.' },
  { id: 'empty', summary: ' ' },
] as AskMeeting[];

async function nearest(question: string) {
  const found = await model.similaritiesUntil(new AbortController().signal)?.(question, MEETINGS);
  return [...(found ?? [])].sort(([, a], [, b]) => b - a).map(([id]) => id);
}

function modelProcess(): number {
  const list = execFileSync('ps', ['--ppid', String(process.pid), '-o', 'pid=,comm='], { encoding: 'utf8' });
  return Number.parseInt(list.split('\n').find((line) => line.includes('Tavlo-Search')) ?? '', 10);
}

test('meetings are found by their meaning, also after the process of the model has crashed', async () => {
  expect(await nearest('How much does it cost?')).toEqual(['money', 'launch']);
  vi.spyOn(console, 'warn').mockReturnValue();
  process.kill(modelProcess(), 'SIGSEGV');
  await vi.waitFor(() => expect(modelProcess()).toBeNaN());
  expect(await nearest('When is the release?')).toEqual(['launch', 'money']);
});

test('reads many new summaries after a question, and remembers their meanings', async () => {
  const summaries = ['expensive trip', 'logo and colour', 'server outage'].flatMap((text) =>
    Array.from({ length: 15 }, (_, i) => `${text} ${i}`),
  );
  const many = summaries.map((summary) => ({ id: summary, summary })) as AskMeeting[];
  const ask = (asked = model) => asked.similaritiesUntil(new AbortController().signal)?.('The database?', many);
  await expect(ask()).rejects.toThrow('45 summaries are still to be read');
  await model.readAhead(many);
  model.free();
  // The program has started again after a power failure in the middle of a write.
  appendFileSync(join(files.folder, 'meanings'), 'half');
  const next = createModel();
  const found = [...((await ask(next)) ?? [])].sort(([, a], [, b]) => b - a);
  expect(found.slice(0, 15).every(([id]) => id.startsWith('server outage'))).toBe(true);
  next.free();
});

test("doesn't use the model during a recording or after the time limit", async () => {
  isRecording = true;
  expect(await nearest('How much?')).toEqual([]);
  isRecording = false;
  const late = model.similaritiesUntil(AbortSignal.abort());
  await expect(late?.('How much?', [{ id: 'new', summary: 'New.' }] as AskMeeting[])).rejects.toThrow('abort');
});
