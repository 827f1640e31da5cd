import { mkdtempSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { EngineEvent, EngineState } from './caption-engine';
import { engineFromSettings, startCaptionSession } from './caption-session';

const NOTHING: EngineState = {
  segments: [],
  committedLines: [],
  committedProse: '',
  partial: [],
  phraseBest: '',
  caption: '',
  pendingMs: 0,
  skipAheadCount: 0,
};

/** Starts a session whose engine reports what the test wants, and settles its last phrase when it closes. */
function listen() {
  const workDir = mkdtempSync(join(tmpdir(), 'captions-'));
  onTestFinished(() => rm(workDir, { recursive: true, maxRetries: 5 }));
  const onCaptions = vi.fn();
  let say = (_event: EngineEvent, _captions: Partial<EngineState> = {}) => {};
  const wanted = { budget: {} as never, modelPath: '', preferNative: false };
  const session = startCaptionSession({ ...wanted, workDir, onCaptions }, ({ onEvent }) => {
    let state = NOTHING;
    say = (event, captions = {}) => {
      state = { ...state, ...captions };
      onEvent(event);
    };
    return {
      native: true,
      push: () => {},
      finalize: async () => say({ type: 'final', text: 'the rest', offsetMs: 0 }, { caption: 'the rest' }),
      close: () => say({ type: 'final', text: 'the end', offsetMs: 0 }, { caption: 'the end' }),
      getState: () => state,
    };
  });
  const saved = () => JSON.parse(readFileSync(join(workDir, 'caption-state.json'), 'utf8')).caption;
  return { session, onCaptions, saved, say };
}

const heard = (text: string) => [{ type: 'partial', text, offsetMs: 0 }, { caption: text }] as const;

test('saves settled words at once, and the open phrase only from time to time', async () => {
  const { session, onCaptions, saved, say } = listen();
  say(...heard('We'));
  await vi.waitFor(() => expect(saved()).toBe('We'));
  say(...heard('We ship'));
  expect(onCaptions).toHaveBeenLastCalledWith(expect.objectContaining({ caption: 'We ship' }), undefined);
  await session.finish();
  expect(saved()).toBe('the end');
});

test('reports a dead engine only once, and nothing more when the capture is discarded', async () => {
  const { session, onCaptions, saved, say } = listen();
  say(...heard('We'));
  await vi.waitFor(() => expect(saved()).toBe('We'));
  for (const _frame of [1, 2, 3]) say({ type: 'error', message: 'Gone.' });
  expect(onCaptions.mock.calls.map(([, problem]) => problem)).toEqual([undefined, 'Gone.']);
  session.discard();
  expect(onCaptions).toHaveBeenCalledTimes(2);
});

test.each([
  [undefined, 'tavlo-stream'],
  [' dual ', 'dual'],
  ['tavlo-vad', 'tavlo-vad'],
  ['TAVLO-VAD', 'tavlo-stream'],
])('the setting %j selects the engine %s', (liveCaptionEngine, engine) => {
  expect(engineFromSettings({ liveCaptionEngine })).toBe(engine);
});
