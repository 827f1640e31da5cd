/*
 * Drives the live transcription from a window's audio request to the text that a window shows,
 * with a caption engine that the tests control by hand. `openLive` wires one meeting into
 * `createLive`. The first accepted piece of sound starts its captions, and `engine.hear` and
 * `engine.settle` then play the part of the recognizer. What would reach the window collects in
 * `told`, texts and notices in one order. Some tests also look at the files in the temporary
 * folder and at what is still held afterwards: the capture priority, the server and the open
 * engine.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { PlatformWindow } from '../platform';
import type { Speech } from '../speech/speech';
import { createPriority } from '../speech/speech-priority';
import { runtimeBudget } from '../speech/tools/runtime-budget';
import { loadCheckpoint } from './caption-checkpoint';
import type { CaptionEngine, EngineEvent } from './caption-engine';
import { createLive } from './live';
import type { LiveCapture } from './live-capture';
import { pickEngine } from './pick-engine';

let folder: string;
beforeEach(() => {
  for (const kind of ['info', 'warn'] as const) vi.spyOn(console, kind).mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), 'tavlo-live-'));
  onTestFinished(() => rm(folder, { recursive: true, maxRetries: 5 }));
});

/** Creates an engine that hears what the test wants. The open phrase is settled when the engine closes. */
function createEngine() {
  const lines: string[] = [];
  let phrase = '';
  // Does nothing until `create` connects it. It stays connected after `close`, so a test can let
  // an engine speak too late.
  let tell: (event: EngineEvent) => void = () => {};
  const settle = () => {
    // The time in seconds is the number of lines before this one. The prefix has 7 characters,
    // which `getState` cuts off again, so this works for at most ten lines: the eleventh would
    // begin with `[0:010] `.
    if (phrase) lines.push(`[0:0${lines.length}] ${phrase}`);
    phrase = '';
    tell({ type: 'final', text: '', offsetMs: 0 });
  };
  const engine = {
    pieces: 0,
    isOpen: false,
    hear(words: string) {
      phrase = words;
      tell({ type: 'partial', text: words, offsetMs: 0 });
    },
    fail: (message: string) => tell({ type: 'error', message }),
    settle,
    create({ onEvent }: { onEvent: typeof tell }): CaptionEngine {
      tell = onEvent;
      engine.isOpen = true;
      return {
        native: true,
        push: () => {
          engine.pieces += 1;
        },
        finalize: async () => settle(),
        close() {
          settle();
          engine.isOpen = false;
        },
        // The second line, `[0:01] And then we rest.`, becomes a segment from 1000 to 1900 ms. A
        // phrase that is open after it starts at 2000 ms.
        getState: () => ({
          segments: lines.map((text, i) => ({ startMs: i * 1000, endMs: i * 1000 + 900, text: text.slice(7) })),
          committedLines: lines,
          committedProse: lines.join('\n'),
          partial: phrase ? [{ startMs: 1000 * lines.length, endMs: 1000 * lines.length + 400, text: phrase }] : [],
          phraseBest: phrase,
          caption: phrase,
          pendingMs: 0,
          skipAheadCount: 0,
        }),
      };
    },
  };
  return engine;
}

const budget = runtimeBudget({ totalBytes: 16e9, freeBytes: 8e9, cpuCount: 4 });

/**
 * Parts in `given` replace the defaults. If they bring another `createCaptionEngine`, the returned
 * `engine` is not connected to anything.
 */
function openLive(given: Partial<Parameters<typeof createLive>[0]> = {}) {
  const engine = createEngine();
  const priority = createPriority();
  const captures = new Map<string, LiveCapture>();
  const told: unknown[] = [];
  let shown = '';
  const server = { hold: vi.fn(), release: vi.fn() };
  const window = { isDestroyed: () => false } as PlatformWindow;
  const speech = {
    whisper: {
      budget: () => budget,
      streamPath: () => '',
      serverPath: () => '/server',
      modelPath: () => '/model',
      modelPathForId: () => '/model',
      liveStreamModelId: () => 'tiny.en',
      defaultModelId: () => 'tiny.en',
      selectModel: () => {},
    },
    runtime: { ...server, running: () => true, warmLiveInference: async () => true },
    priority,
    memory: { ensureSpeakerTools: async () => {} },
    diarizer: { status: () => ({ ready: false }) },
    createDiarizeThread: () => ({ diarizeWav: async () => [], end: () => {} }),
  };
  const live = createLive({
    userData: folder,
    settings: () => ({ liveCaptionEngine: 'tavlo-stream' }),
    speech: speech as unknown as Speech,
    createCaptionEngine: engine.create,
    diarizeEveryMs: () => 5000,
    isPaused: () => false,
    mainWindow: () => window,
    // Only the changed end arrives, so the text is put together from what was shown before: with
    // `We ship`, `kept` 3 and `end` `rest`, the result is `We rest`. `told` gets the whole text
    // each time.
    push: (_window, _name, kept, end) => {
      shown = shown.slice(0, kept) + end;
      told.push(shown);
    },
    tellDegraded: (notice) => void told.push({ notice }),
    captures: () => captures,
    ...given,
  });
  const meeting: LiveCapture = { dir: join(folder, 'meeting'), kind: 'meeting', micSpeech: [] };
  mkdirSync(meeting.dir);
  captures.set('one', meeting);
  // 3200 zero bytes are 100 ms of silence, sent through the same request that a window uses.
  const sound = () => live.requests.appendLiveStreamAudio('one', new Uint8Array(3200), 0);
  const heldServers = () => server.hold.mock.calls.length - server.release.mock.calls.length;
  return { live, engine, meeting, priority, told, heldServers, sound };
}

test('marks captions as incomplete if they begin only after the speech tools were installed', () => {
  const { engine, meeting, sound } = openLive();
  meeting.speechTools = Promise.resolve();
  sound();
  expect([engine.pieces, meeting.captionsCutOff]).toEqual([0, true]);
  // Without pending tools the next piece reaches the engine, but the flag must stay, since the
  // captions still lack the earlier audio.
  meeting.speechTools = undefined;
  sound();
  expect([engine.pieces, meeting.captionsCutOff]).toEqual([1, true]);
});

test('shows and saves everything that was heard when a meeting stops, and keeps it', async () => {
  const { live, engine, meeting, told, sound, priority, heldServers } = openLive();
  sound();
  engine.hear('We will ship it on Friday.');
  engine.settle();
  // Still open when the meeting stops, so only the engine's `finalize` or `close` can turn it into
  // a line.
  engine.hear('And then we rest.');
  await live.finishLive(meeting);
  const text = '[0:00] We will ship it on Friday.\n[0:01] And then we rest.\n';
  expect(told.at(-1)).toBe(text);
  expect(readFileSync(join(meeting.dir, 'live-transcript.txt'), 'utf8')).toBe(text);
  // One piece of sound was sent, hence 100 ms. The empty objects only demand that there are two
  // segments.
  expect(live.liveResultOf(meeting)).toMatchObject({ text, isStream: true, audioEndMs: 100, segments: [{}, {}] });
  expect(loadCheckpoint(join(meeting.dir, 'live'))?.segments).toHaveLength(2);
  expect(live.pipelineTrace('one').tail.map(({ e }) => e)).toContain('stream_ingress');

  live.releaseLiveHold(meeting);
  // The second release must not reach the server again, otherwise `heldServers` would become
  // negative.
  live.releaseLiveHold(meeting);
  expect([priority.isCapturing(), heldServers(), engine.isOpen]).toEqual([false, 0, false]);
  // Lanes are found by the capture object, so this copy has none until `restoreLive` opens one.
  // Its result cannot come from the lane of `meeting`.
  const again: LiveCapture = { ...meeting, inLibrary: { id: 'one', folder: meeting.dir } };
  live.restoreLive(again, join(meeting.dir, 'live'));
  await live.finishLive(again);
  expect(live.liveResultOf(again)).toMatchObject({ text, segments: [{}, {}] });
});

test('shows a sentence twice if it was said twice', () => {
  const given = createEngine();
  const { told, sound } = openLive({
    createCaptionEngine: (options) => ({ ...given.create(options), native: false }),
  });
  sound();
  for (const words of ['Can everybody hear me now?', 'Alice reviews the contract.', 'Alice reviews the contracts.']) {
    given.hear(words);
    given.settle();
  }
  given.hear('Can everybody hear me');
  // Three lines are settled, so the open phrase starts at 3000 ms and is shown at `[0:03]`,
  // although it repeats the start of the first sentence.
  expect(told.at(-1)).toBe(
    '[0:00] Can everybody hear me now?\n[0:01] Alice reviews the contract.\n[0:02] Alice reviews the contracts.\n[0:03] Can everybody hear me\n',
  );
});

test('leaves nothing behind when a meeting is discarded in the middle of a sentence', async () => {
  const { live, engine, meeting, told, priority, heldServers, sound } = openLive();
  sound();
  engine.hear('This stays between');
  const shown = told.length;
  live.dropLive(meeting, 'one');
  rmSync(meeting.dir, { recursive: true, maxRetries: 5 });
  // The engine is closed but still connected, so this is a late event. The sound after it finds
  // the null that `dropLive` stored for the capture, which keeps a new lane from starting.
  engine.hear('This stays between us.');
  sound();
  await new Promise((later) => setTimeout(later, 100));
  expect(told.slice(shown)).toEqual([]);
  expect(readdirSync(folder)).toEqual([]);
  expect([priority.isCapturing(), heldServers(), engine.isOpen]).toEqual([false, 0, false]);
});

test('records without captions, and uses no resources for them, if their folder cannot be created', () => {
  const { live, meeting, told, priority, sound } = openLive();
  writeFileSync(join(meeting.dir, 'live'), 'in the way');
  // The first piece fails and leaves null for the capture. The other nine stop there, so there is
  // a single notice.
  for (let i = 0; i < 10; i += 1) sound();
  expect(told).toEqual([{ notice: 'Live captions could not start. The meeting will still record.' }]);
  expect(priority.isCapturing()).toBe(false);
  expect(live.liveResultOf(meeting)).toBeNull();
});

test('reports missing captions when the engine does not start, and only once when it dies', async () => {
  const broken = openLive({
    createCaptionEngine: () => {
      throw new Error('spawn ENOENT');
    },
  });
  broken.sound();
  expect(await broken.live.waitLiveReady(broken.meeting, 'one')).toBe(false);
  const notice = 'Live captions could not start. The meeting will still record.';
  expect(broken.told).toEqual([{ notice }, { notice }]);
  expect(await broken.live.drainLive(broken.meeting)).toEqual([]);

  // The next `openLive` creates the same folder again, and `mkdirSync` throws if it still exists.
  rmSync(broken.meeting.dir, { recursive: true });
  const { engine, told, sound } = openLive();
  sound();
  engine.hear('We will ship');
  for (let i = 0; i < 5; i += 1) engine.fail('It has ended.');
  expect(told).toEqual(['[0:00] We will ship\n', { notice: 'It has ended.' }]);
});

test('reports a speech server that does not start, and clears the notice when captions arrive after all', async () => {
  const runtime = {
    running: vi.fn(() => false),
    inferPcm: async () => [{ startMs: 0, endMs: 900, text: 'Here we are.' }],
  };
  const { told, live } = openLive({ createCaptionEngine: pickEngine({ runtime } as unknown as Speech) });
  // Unlike the silence of `sound`, each sample here is 0x0909, or 2313.
  const speak = () => live.requests.appendLiveStreamAudio('one', new Uint8Array(3200).fill(9), 0);
  const untilTold = (what: unknown) =>
    vi.waitFor(() => {
      speak();
      expect(told.at(-1)).toEqual(what);
    }, 10_000);
  await untilTold({ notice: 'Live captions could not start. The meeting will still record.' });
  runtime.running.mockReturnValue(true);
  await untilTold('[0:00] Here we are.\n');
  // The number of attempts must not matter: there is the notice, the empty notice that clears it,
  // and the text.
  expect(told).toHaveLength(3);
  expect(told[1]).toEqual({ notice: '' });
});

test('sends the whole text and the notice again to a main window with a new page', () => {
  const { live, engine, told, sound } = openLive();
  sound();
  engine.hear('We will ship');
  // The same words again change nothing on the screen, so `told` gets no second text.
  engine.hear('We will ship');
  engine.fail('It has ended.');
  const all = ['[0:00] We will ship\n', { notice: 'It has ended.' }];
  expect(told).toEqual(all);
  live.resendLiveTranscript();
  expect(told).toEqual([...all, ...all]);
  expect(existsSync(join(folder, 'live-traces'))).toBe(false);
});
