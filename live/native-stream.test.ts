/*
 * Runs the captions against a real child process whose behaviour each test writes as a short
 * script. `listen` installs the script as the transcriber and lets `pickEngine` start it. The test
 * then pushes audio, and what the script reports turns into events and committed text. Where one
 * side must wait for the other, they use files in the shared folder, since the process runs at its
 * own pace.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { makeMedia } from '../tests/media';
import { speechToolsIn } from '../tests/speech-tools';
import { placeStreamTranscriber } from '../tests/stream-transcriber';
import type { CaptionEngine, EngineEvent } from './caption-engine';
import { pickEngine } from './pick-engine';

/**
 * 1600 samples, or 3200 bytes, are 100 ms, which is why `speak` moves the offset by 100 for each
 * frame.
 */
const frame = (level = 900) => new Uint8Array(new Int16Array(1600).fill(level).buffer);

/** Starts a session whose transcriber is a small program of ours. */
function listen(behaviour: string) {
  const userData = mkdtempSync(join(tmpdir(), 'native-'));
  placeStreamTranscriber(userData, behaviour.replaceAll('FOLDER', userData));
  const tools = speechToolsIn(userData);
  const events: EngineEvent[] = [];
  const wanted = { budget: tools.whisper.budget(), modelPath: tools.whisper.modelPath(), preferNative: true };
  const session = pickEngine(tools)({ ...wanted, onEvent: (event) => events.push(event) });
  // The session and the speech server end first, because their processes may still use the folder.
  onTestFinished(async () => {
    session.close();
    await tools.runtime.stop();
    rmSync(userData, { recursive: true, maxRetries: 5 });
  });
  return { userData, session, events, runtime: tools.runtime };
}

function speak(session: CaptionEngine, frames: number) {
  for (let i = 0; i < frames; i += 1) session.push(frame(), i * 100);
}

test('transcribes only the newest audio from before the model was loaded, and the last words at Stop', async () => {
  const { session, events, userData } = listen(`
    require('fs').writeFileSync('FOLDER/started', process.argv.slice(2).join(' '));
    setTimeout(() => say({ type: 'ready' }), 300);
    heard((audio, seconds) => {
      if (seconds === 11.5) say({ type: 'final', text: 'We will ship it.' });
      if (audio.every((byte) => byte === 0)) say({ type: 'partial', text: 'And then we rest.', offsetMs: 19000 });
    });`);
  // 20 s arrive before `ready`, and at most 11.5 s may wait. So 85 frames are dropped, the
  // transcriber's audio begins at 8500 ms, and words without a time are put at 8500 + 11500 - 600
  // = 19400 ms, shown as `[0:19]`.
  speak(session, 200);
  await vi.waitFor(() => expect(events).toHaveLength(1));
  // 85 frames were too old and were skipped. The words end a moment before the audio does.
  expect(session.getState()).toMatchObject({ skipAheadCount: 85, committedProse: '[0:19] We will ship it.' });
  expect(readFileSync(join(userData, 'started'), 'utf8')).toMatch(
    /^-m \S+ggml-test.en.bin -t \d --step 3000 --length 10000 --keep 400 -l en -bs 1$/,
  );
  // `finalize` sends silence. The script recognizes it by its zero bytes and answers with the last
  // words, which are then committed.
  await session.finalize();
  expect(session.getState().committedProse).toContain('And then we rest.');
});

test('reports a transcriber that crashes, and does not wait for it at Stop', async () => {
  const { session, events } = listen(`
    say({ type: 'ready' });
    heard(() => { say({ type: 'final', text: 'We will ship it.' }); process.exitCode = 3; process.stdin.destroy(); });`);
  await vi.waitFor(() => {
    session.push(frame(), 0);
    // Either the exit or the closed input can be noticed first, so both messages are accepted.
    expect(events).toContainEqual({ type: 'error', message: expect.stringMatching(/exited \(3\)|disconnected/) });
  });
  await session.finalize({ timeoutMs: 60_000 });
  // Audio is pushed until the crash is reported, so the time of these words depends on the machine.
  expect(session.getState().committedProse).toMatch(/^\[0:\d\d\] We will ship it\.$/);
});

test('does not wait at Stop for a transcriber that crashes on the last words', async () => {
  const { session, events } = listen(`
    say({ type: 'ready' });
    heard((audio) => audio.every((byte) => byte === 0) ? process.exit(3) : say({ type: 'partial', text: 'We will ship it.' }));`);
  session.push(frame(), 0);
  await vi.waitFor(() => expect(session.getState().phraseBest).toBe('We will ship it.'));
  // Here the process is still running when the silence is sent, and its exit has to end the wait
  // long before the 600 s. The open phrase is committed at 0 ms, since 100 ms of audio minus 600
  // is raised to zero.
  await session.finalize({ timeoutMs: 600_000 });
  expect(session.getState().committedProse).toBe('[0:00] We will ship it.');
  expect(events).toContainEqual({ type: 'error', message: 'Tavlo-Transcribe-Stream exited (3)' });
});

test('uses the speech server if the transcriber cannot run, also for the audio that came before', async () => {
  const { session, events, userData, runtime } = listen(
    `setInterval(() => require('fs').existsSync('FOLDER/end') && process.exit(127), 20);`,
  );
  await runtime.warmLiveInference();
  const said = { text: 'Alice will review the contract.', pauseSeconds: 3 };
  const talk = readFileSync(makeMedia(join(userData, 'said.wav'), { picture: false, spoken: [said] })).subarray(44);
  // 32 bytes are 1 ms, so the piece at byte 3200 gets the offset 100.
  for (let at = 0; at < talk.length; at += 3200) session.push(talk.subarray(at, at + 3200), at / 32);
  expect(session.native).toBe(true);
  // Until now the process has neither reported `ready` nor ended, so the talk is still waiting and
  // passes to the engine that takes over.
  writeFileSync(join(userData, 'end'), '');
  await vi.waitFor(() => expect(session.native).toBe(false));
  await session.finalize();
  expect(session.getState().committedProse).toBe('[0:00] Alice will review the contract.');
  expect(events.filter(({ type }) => type === 'error')).toEqual([]);
});

test('reports a transcriber that falls behind as disconnected only until it reads again', async () => {
  const { session, events, userData } = listen(`
    say({ type: 'ready' });
    const waiting = setInterval(() => {
      if (!require('fs').existsSync('FOLDER/listen')) return;
      clearInterval(waiting);
      heard(() => {});
    }, 20);`);
  await vi.waitFor(() => {
    // 100 frames are 320,000 bytes. The script does not read them yet, so they pile up until a
    // write is refused.
    speak(session, 100);
    expect(events).toContainEqual({ type: 'error', message: expect.stringContaining('disconnected') });
  });
  writeFileSync(join(userData, 'listen'), '');
  await vi.waitFor(() => {
    // Only a push can find out that the transcriber accepts audio again.
    session.push(frame(), 0);
    expect(events.at(-1)).toEqual({ type: 'ready' });
  });
});

test('ends a transcriber that has stopped reading together with its capture', async () => {
  const { session, userData } = listen(`
    require('fs').writeFileSync('FOLDER/pid', String(process.pid));
    say({ type: 'ready' });
    setInterval(() => {}, 1000);`);
  // The file exists a moment before the number is in it.
  const readPid = () => Number(readFileSync(join(userData, 'pid'), 'utf8'));
  await vi.waitFor(() => expect(readPid()).toBeGreaterThan(0));
  const pid = readPid();
  speak(session, 2000);
  await session.finalize({ timeoutMs: 100 });
  session.close();
  // Signal 0 only asks whether the process exists, and throws once it is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow());
});
