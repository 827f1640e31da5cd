import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Settings } from '../core/settings-values';
import { collapseLoopedSpeech } from '../speech/looped-speech';
import { childModule } from '../tests/child-module';
import { summarise } from './local-summariser';
import { createModelManager } from './models/model-manager';
import { createOnDeviceModels } from './models/on-device-models';
import { createLocalRunner } from './runner/local-runner';

const userData = mkdtempSync(join(tmpdir(), 'summariser-'));
let processModule: Awaited<ReturnType<typeof childModule>>;

beforeAll(async () => {
  processModule = await childModule('summarise/runner/model-worker.ts');
  mkdirSync(join(userData, 'models'));
  cpSync('tests/models/notes/test-notes.gguf', join(userData, 'models', 'test-fast.gguf'));
});
afterEach(() => void vi.unstubAllEnvs());
afterAll(() => {
  processModule.remove();
  rmSync(userData, { recursive: true });
});

/** Summarises a transcript with the real engine and the model for tests. */
async function notesOf(transcript: string) {
  const places = { userData, testModels: '' };
  const { availableRunner, disposeRunner } = createLocalRunner({
    tiers: createOnDeviceModels(places),
    others: createModelManager(places),
    threads: () => 1,
    processModule: processModule.path,
  });
  const available = await availableRunner({ localModelId: 'fast', tavloAiOn: true } as Settings);
  if (!available) throw new Error('There is no runner.');
  const { run: runner, model } = available;
  const meta = { startedAt: new Date(2025, 11, 10, 9), ownerName: 'Dana', attendees: ['Dana', 'Omar', 'Priya'] };
  try {
    return await summarise({ transcript, meta, runner, modelId: model.id }, { collapseLoopedSpeech });
  } finally {
    await disposeRunner();
  }
}

const MEETING = `[0:00] Dana: Good morning everyone.
[0:03] Dana: We will ship the beta on Friday.
[0:07] Omar: I will send the budget report to Priya by Monday.
[0:13] Priya: Who will call the customer?`;

test('writes notes that tell who does what by when', async () => {
  vi.stubEnv('TAVLO_LITE_GPU_LAYERS', '0');
  const { summary, title, model } = await notesOf(MEETING);
  expect(summary).toMatch(/^- Send (the )?budget report to Priya — Omar \(due 2025-12-15\)$/m);
  expect(summary).toMatch(/ship the beta on Friday/i);
  expect(title).not.toBe('');
  expect(model).toBe('fast');
});

test('gets notes in the expected shape from a larger model', async () => {
  vi.stubEnv('TAVLO_LITE_PIPELINE', '0');
  vi.stubEnv('TAVLO_LOCAL_CONCURRENCY', '1');
  const { summary, tags } = await notesOf(MEETING);
  expect(summary.match(/^## .*/gm)).toEqual(['## Summary', '## Decisions', '## Action items']);
  expect(tags.length).toBeLessThanOrEqual(5);
});
