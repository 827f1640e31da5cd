import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { createCheckpointWriter, loadCheckpoint, saveCheckpoint } from './caption-checkpoint';
import type { EngineState } from './caption-engine';
import { createSession } from './live-transcript-state';

const folder = mkdtempSync(join(tmpdir(), 'checkpoint-'));
afterAll(() => rmSync(folder, { recursive: true }));

const said = (startMs: number, text: string) => ({ startMs, endMs: startMs + 500, text });

function captionsOf(lines: string[], open: string): EngineState {
  return {
    segments: lines.map((_line, i) => said(i * 1000, `“${i}”`)),
    committedLines: lines,
    committedProse: lines.join('\n'),
    partial: open ? [said(9000, open)] : [],
    phraseBest: open,
    caption: open || (lines.at(-1) ?? ''),
    pendingMs: 0,
    skipAheadCount: 0,
  };
}

test('continues from what an earlier lane with the same folder has saved', async () => {
  const workDir = join(folder, 'new', 'live');
  expect(loadCheckpoint(workDir)).toBeNull();
  const failed = { failedWindows: 1, failedOffsets: [4000], lastError: { code: 'LATE', message: 'Too late.' } };
  const state = { ...createSession(workDir), ...failed, segments: [said(0, 'So.')], committedProse: '[0:00] So.' };
  await saveCheckpoint(state);
  expect(createSession(workDir, loadCheckpoint)).toEqual(state);
  expect(readdirSync(workDir)).toEqual(['caption-state.json']);
});

test('stores growing captions exactly, also when the last line changes', async () => {
  const writer = createCheckpointWriter(folder);
  const stages = [
    captionsOf([], 'We'),
    captionsOf(['[0:00] We “ship”'], ''),
    captionsOf(['[0:00] We “ship” it.', '[0:04] C:\\plan'], 'and é'),
    captionsOf(['[0:00] We “ship” it.', '[0:04] C:\\plan B', '[0:09] "Yes."'], ''),
  ];
  for (const captions of stages) {
    writer.save(captions);
    await writer.settled();
    const { segments, partial, caption, committedProse } = captions;
    const stored = { segments, partial, caption, committedProse, failedWindows: 0, failedOffsets: [] };
    expect(readFileSync(join(folder, 'caption-state.json'), 'utf8')).toBe(JSON.stringify(stored));
  }
});

test.each([
  ['{"segments":[]}', null],
  ['{"segments":[],"partial":[]', null],
  ['{"segments":[],"partial":[],"committedProse":7}', { segments: [], partial: [], committedProse: '' }],
])('reads the checkpoint %s as %j', (content, loaded) => {
  writeFileSync(join(folder, 'caption-state.json'), content);
  expect(loadCheckpoint(folder)).toEqual(loaded);
});
