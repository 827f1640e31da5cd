import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { makeMedia } from '../tests/media';
import { speechToolsIn } from '../tests/speech-tools';
import type { EngineEvent } from './caption-engine';
import { createWindowStream } from './window-stream';

const FRAME_BYTES = 3200;
const folder = mkdtempSync(join(tmpdir(), 'windows-'));
afterAll(() => rmSync(folder, { recursive: true, maxRetries: 5 }));

type Hear = Parameters<typeof createWindowStream>[0]['hear'];

function listen(hear: Hear) {
  const events: EngineEvent[] = [];
  return {
    events,
    ...createWindowStream({ hear, budget: { pressure: 'ok' }, onEvent: (event) => events.push(event) }),
  };
}

const noise = (frames: number, level = 900) => new Uint8Array(new Int16Array(frames * 1600).fill(level).buffer);

test('turns speech into lines that no longer change, with the times at which it was said', async () => {
  const said = [
    { text: 'We will ship the beta on Friday.', pauseSeconds: 1 },
    { text: 'Alice will review the contract.', voice: 'rms' as const, pauseSeconds: 0.1 },
    { text: 'Alice will review the report.', pauseSeconds: 0.1 },
    { text: 'We need more people in the office.', voice: 'rms' as const, pauseSeconds: 1.5 },
    { text: 'The deadline is in September.', pauseSeconds: 0 },
  ];
  const pcm = readFileSync(makeMedia(join(folder, 'said.wav'), { picture: false, spoken: said })).subarray(44);
  const { runtime } = speechToolsIn(join(folder, 'data'));
  await runtime.warmLiveInference();
  const session = listen((audio) => runtime.inferPcm(audio, { live: 'draft' }));
  let settled: string[] = [];
  for (let at = 0; at < pcm.length; at += FRAME_BYTES) {
    session.push(pcm.subarray(at, at + FRAME_BYTES), 60_000 + at / 32);
    // Faster than real speech, but never so fast that audio is skipped.
    do await wait(30);
    while (session.getState().pendingMs > 2000);
    const { committedLines } = session.getState();
    expect(committedLines.slice(0, settled.length)).toEqual(settled);
    settled = [...committedLines];
  }
  await session.finalize();
  await runtime.stop();
  expect(session.getState().committedLines).toEqual(
    said.map(({ text }) => expect.stringMatching(`^\\[1:\\d\\d\\] ${text}$`)),
  );
  const { segments } = session.getState();
  expect(segments.map(({ text }) => text)).toEqual(said.map(({ text }) => text));
  expect(segments[1]).toMatchObject({ startMs: expect.closeTo(62_900, -3), endMs: expect.closeTo(64_900, -3) });
}, 60_000);

test('loses nothing when one window fails, and only old audio when the server is slow', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const lengths: number[] = [];
  let answer = () => {};
  const session = listen(async (audio) => {
    lengths.push(audio.length / FRAME_BYTES);
    if (lengths.length < 3) throw new Error('Out of memory');
    await new Promise<void>((resolve) => {
      answer = resolve;
    });
    return [{ startMs: 0, endMs: 100, text: 'We heard it.' }];
  });
  const retried = () => {
    session.push(noise(1), 0);
    expect(lengths).toHaveLength(3);
  };
  await vi.waitFor(retried, 10_000);
  expect(lengths[1]).toBeGreaterThan(lengths[0] ?? 0);
  expect(log).toHaveBeenCalledTimes(1);
  expect(session.events).toEqual([{ type: 'error', message: expect.stringContaining('could not start') }]);
  for (let i = 0; i < 300; i += 1) session.push(noise(1), 0);
  answer();
  await vi.waitFor(() => expect(lengths[3]).toBe(100));
  expect(session.getState().skipAheadCount).toBe(1);
  session.close();
});

test('does not delay Stop when the server hears nothing in the remaining audio', async () => {
  const hear = vi.fn<Hear>(async () => []);
  const session = listen(hear);
  for (let i = 0; i < 2000; i += 1) session.push(noise(1), 0);
  await session.finalize();
  // The newest 120 s in windows of 10 s, each beginning a little before the end of the last one.
  expect(hear.mock.calls.length).toBeLessThan(17);
  expect(hear.mock.calls.every(([audio]) => audio.length > 0)).toBe(true);
  expect(session.getState().pendingMs).toBe(0);
  session.close();
});

test('reports a server that does not answer, does not wait for it at Stop, and reports when it is back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  let answer = (_segments: []) => {};
  const hear = vi.fn<Hear>(
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  const session = listen(hear);
  for (let i = 0; i < 5; i += 1) session.push(noise(1), 0);
  await vi.advanceTimersByTimeAsync(60_000);
  await session.finalize();
  answer([]);
  await vi.advanceTimersByTimeAsync(0);
  expect(session.events).toEqual([
    { type: 'error', message: expect.stringContaining('captions may lag') },
    { type: 'ready' },
  ]);
  for (let i = 0; i < 5; i += 1) session.push(noise(1), 0);
  await vi.advanceTimersByTimeAsync(60_000);
  session.close();
  expect(hear.mock.calls.map(([, signal]) => signal.aborted)).toEqual([false, true]);
});

test('transcribes the last sentence before a pause again if its window fails', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const hear = vi.fn<Hear>(async () => [{ startMs: 0, endMs: 900, text: 'We will ship it.' }]);
  hear.mockResolvedValueOnce([]).mockRejectedValueOnce(new Error('socket hang up'));
  const session = listen(hear);
  for (let i = 0; i < 10; i += 1) session.push(noise(1), 0);
  for (let i = 0; i < 20; i += 1) {
    session.push(noise(1, 0), 0);
    await wait(5);
  }
  expect(session.getState().committedLines).toEqual(['[0:00] We will ship it.']);
  session.close();
});

test('transcribes a sentence that the recogniser has skipped in a window of its own', async () => {
  const session = listen(async (audio) =>
    Buffer.from(audio).readInt16LE() === 900
      ? [{ startMs: 0, endMs: 1000, text: 'We will ship it.' }]
      : [{ startMs: 0, endMs: 1900, text: 'And then we rest.' }],
  );
  for (const sound of [...Array(10).fill(900), ...Array(20).fill(800), 0, 0, 0]) session.push(noise(1, sound), 0);
  await session.finalize();
  expect(session.getState().committedLines).toEqual(['[0:00] We will ship it.', '[0:01] And then we rest.']);
  session.close();
});

test.each([
  ['Yes.', 'the short answer is kept', '[0:00] Yes. Now we talk about the budget.'],
  ['you', 'the noise is dropped', '[0:09] Now we talk about the budget.'],
])('when "%s" is followed by a long pause, %s', async (first, _, line) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const words = ['Now', 'we', 'talk', 'about', 'the', 'budget.'];
  /** The first sample of each tenth of a second says which word is being spoken. */
  const session = listen(async (audio) => {
    const heard = Array.from({ length: audio.length / FRAME_BYTES }, (_, i) => {
      const said = Buffer.from(audio).readInt16LE(i * FRAME_BYTES) - 900;
      return { startMs: i * 100, endMs: (i + 1) * 100, text: said === 0 ? first : (words[said - 1] ?? '') };
    });
    return heard.filter(({ text }, i) => text && text !== heard[i - 1]?.text);
  });
  const sentence = words.flatMap((_, i) => Array<number>(5).fill(901 + i));
  for (const sound of [...Array(4).fill(900), ...Array(90).fill(0), ...sentence, ...Array(10).fill(0)]) {
    session.push(noise(1, sound), 0);
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(session.getState().committedLines).toEqual([line]);
  session.close();
});

test('does not send silence to the server', async () => {
  const hear = vi.fn<Hear>(async () => []);
  const session = listen(hear);
  for (let i = 0; i < 50; i += 1) session.push(noise(1, 49), 0);
  await session.finalize();
  expect(hear).not.toHaveBeenCalled();
});
