import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { checkoutFolder } from '../../core/folders';
import { childModule } from '../../tests/child-module';
import { makeMedia } from '../../tests/media';
import type { SpeakerTurn } from '../transcript-segment';
import { createDiarizeThread } from './live-diarize-thread';
import { createLiveDiarizer } from './live-diarizer';

const SECOND = 32_000;
const folder = mkdtempSync(join(tmpdir(), 'tavlo-live-speakers-'));
let module: Awaited<ReturnType<typeof childModule>>;
beforeAll(async () => {
  module = await childModule('speech/voices/live-diarize-worker.ts');
});
afterAll(() => {
  module.remove();
  rmSync(folder, { recursive: true });
});

/** Creates a diarizer for this audio, with the tools in the given folder. */
function listenTo(audio: () => { pcm: Uint8Array; startMs: number }, vendor: string) {
  const labelled: SpeakerTurn[][] = [];
  const diarizer = createLiveDiarizer({
    workDir: folder,
    audio,
    thread: createDiarizeThread({ tools: { userData: folder, resourcesPath: folder, vendor }, module: module.path }),
    isReady: () => true,
    mayRun: () => true,
    applyLabels: (turns) => labelled.push(turns),
  });
  return { diarizer, labelled };
}

test('separates speakers while they talk, and recognises them in the next pass', async () => {
  const talk = makeMedia(join(folder, 'talk.wav'), {
    picture: false,
    spoken: [
      { text: 'Good morning. The budget is approved.', voice: 'slt', pauseSeconds: 1 },
      { text: 'We should review the design on Monday.', voice: 'rms', pauseSeconds: 1 },
      { text: 'I will send the report to the customer tomorrow.', voice: 'slt', pauseSeconds: 1 },
    ],
  });
  const pcm = readFileSync(talk).subarray(-10 * SECOND);
  let heardSeconds = 5;
  const audio = () => ({ pcm: pcm.subarray(0, heardSeconds * SECOND), startMs: 60_000 });
  const { diarizer, labelled } = listenTo(audio, join(checkoutFolder, 'tests', 'speaker-tools'));
  await diarizer.runDiarization();
  const [first] = diarizer.turns();
  expect(first).toMatchObject({ speaker: 0 });
  expect(first?.startMs).toBeGreaterThanOrEqual(60_000);

  heardSeconds = 10;
  // After a slow pass, the diarizer waits for a while.
  await vi.waitFor(
    async () => {
      await diarizer.runDiarization();
      expect(Math.max(...diarizer.turns().map(({ endMs }) => endMs))).toBeGreaterThan(67_000);
    },
    { timeout: 50_000, interval: 500 },
  );
  const turns = diarizer.turns();
  expect(turns.filter(({ startMs }) => startMs === first?.startMs).every(({ speaker }) => speaker === 0)).toBe(true);
  expect(labelled.at(-1)).toBe(turns);
  diarizer.stop();
  await diarizer.runDiarization();
  expect([diarizer.turns(), labelled.at(-1)]).toEqual([turns, turns]);
});

test('ends a running tool when it is stopped, and deletes the audio', async () => {
  const tools = join(folder, 'tools');
  cpSync(join(checkoutFolder, 'tests', 'speaker-tools'), tools, { recursive: true });
  const tool = join(tools, 'diarize', 'bin', 'sherpa-onnx-offline-speaker-diarization');
  writeFileSync(tool, `#!/bin/sh\necho $$ > ${folder}/pid\nsleep 100\n`);
  const { diarizer, labelled } = listenTo(() => ({ pcm: new Uint8Array(5 * SECOND).fill(9), startMs: 0 }), tools);
  const running = diarizer.runDiarization();
  // The file exists a moment before the number is in it.
  const readPid = () => Number(readFileSync(join(folder, 'pid'), 'utf8'));
  await vi.waitFor(() => expect(readPid()).toBeGreaterThan(0), { timeout: 20_000 });
  const pid = readPid();
  diarizer.stop();
  await running;
  expect(labelled).toEqual([]);
  expect(readdirSync(folder).filter((name) => name.startsWith('live-diarize'))).toEqual([]);
  await vi.waitFor(() => expect(existsSync(`/proc/${pid}`)).toBe(false), { timeout: 20_000 });
});
