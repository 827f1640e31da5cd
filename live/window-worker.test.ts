import { expect, test, vi } from 'vitest';
import { runtimeBudget, thisMachine } from '../speech/tools/runtime-budget';
import type { TranscribeWindow } from '../speech/transcribe-window';
import { createSession, type LiveTranscriptState } from './live-transcript-state';
import { createWindowWorker } from './window-worker';

const speech = (ms = 1000) => new Uint8Array(new Int16Array(16 * ms).fill(900).buffer);

const hearOffset: TranscribeWindow = async (pcm, offsetMs) => [
  { startMs: offsetMs, endMs: offsetMs + pcm.length / 32, text: `Words at ${offsetMs} milliseconds.` },
];

type Given = Partial<Parameters<typeof createWindowWorker>[1]>;

function workerWith(given: Given) {
  const told: unknown[] = [];
  const budget = runtimeBudget({ ...thisMachine(), totalBytes: 16e9, freeBytes: 8e9 });
  const worker = createWindowWorker(createSession('/work'), {
    budget,
    transcribeWindow: hearOffset,
    saveCheckpoint: async () => {},
    trace: () => {},
    refreshBudget: () => budget,
    warmRuntime: async () => {},
    onUpdate: (state) => told.push(state.segments.length),
    onCatchingUp: () => {},
    onError: ({ message }) => told.push(message),
    ...given,
  });
  return { worker, told };
}

const textsOf = ({ segments }: LiveTranscriptState) => segments.map(({ text }) => text);

test('counts a window that fails, and transcribes the others', async () => {
  const transcribeWindow: TranscribeWindow = async (pcm, offsetMs, ...rest) => {
    if (offsetMs === 5000) throw new Error('It broke.');
    return hearOffset(pcm, offsetMs, ...rest);
  };
  const { worker, told } = workerWith({ transcribeWindow });
  for (const offsetMs of [0, 5000, 10_000]) worker.enqueue(speech(), offsetMs);
  const drained = await worker.drain();
  expect(textsOf(drained)).toEqual(['Words at 0 milliseconds.', 'Words at 10000 milliseconds.']);
  expect(drained).toMatchObject({ failedWindows: 1, failedOffsets: [5000] });
  expect(drained).not.toHaveProperty('lastError');
  expect(told).toEqual([1, 'It broke.', 1, 2]);
});

test('keeps the words when a full disk prevents the checkpoint', async () => {
  const { worker } = workerWith({ saveCheckpoint: () => Promise.reject(new Error('ENOSPC')) });
  worker.enqueue(speech(), 0);
  expect(await worker.drain()).toMatchObject({
    segments: [{ startMs: 0 }],
    failedWindows: 1,
    lastError: { message: 'Could not persist live captions. Recorded audio is kept for recovery.' },
  });
});

test('counts audio that cannot be read back, and continues with the rest', async () => {
  const spill = {
    write: (pcm: Uint8Array) => ({ from: 0, length: pcm.length }),
    read: () => {
      throw new Error('EIO');
    },
    close: vi.fn(),
  };
  const { worker } = workerWith({ spill });
  for (const offsetMs of [0, 5000, 10_000]) worker.enqueue(speech(), offsetMs);
  expect(await worker.abandon()).toMatchObject({ failedWindows: 2, failedOffsets: [5000, 10_000] });
  expect(spill.close).toHaveBeenCalledOnce();
  expect(worker.enqueue(speech(), 15_000)).toBe(false);
});

test('reports and saves nothing more of a capture that is discarded', async () => {
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const saveCheckpoint = vi.fn(async () => {});
  const { worker, told } = workerWith({
    saveCheckpoint,
    transcribeWindow: (...given) => isAnswered.then(() => hearOffset(...given)),
  });
  worker.enqueue(speech(), 0);
  worker.enqueue(speech(), 5000);
  await vi.waitFor(() => expect(worker.isBusy()).toBe(true));
  await worker.abandon({ discard: true });
  answer();
  await vi.waitFor(() => expect(worker.hasWork()).toBe(false));
  expect([told, saveCheckpoint.mock.calls]).toEqual([[], []]);
});
