import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { SessionMap } from '../capture/running/running-capture';
import type { RunningCaptures } from '../capture/running/running-captures';
import { createMeetingSessions } from './meeting-session';

test('begins a meeting without waiting for the speech tools, and adds captions as soon as they are installed', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const dir = mkdtempSync(join(tmpdir(), 'tavlo-meeting-'));
  const sessions: SessionMap = new Map();
  const captioned: string[] = [];
  let arrive = (_tools: { ok: boolean }) => {};
  const meetings = createMeetingSessions({
    running: {
      sessions,
      async open(_kind, _asking, prepare) {
        const session = await prepare({ dir } as never, 'weekly');
        sessions.set('weekly', session as never);
        return { id: 'weekly', session };
      },
    } as Pick<RunningCaptures, 'sessions' | 'open'> as never,
    live: { ensureLive: (_session, id) => void captioned.push(id), waitLiveReady: async () => true },
    names: { localSpeakerName: async () => 'Ann' } as never,
    requireUnlocked: () => {},
    awaitCaptureReady: () =>
      new Promise((resolve) => {
        arrive = resolve;
      }),
    startMeetUiWatch: () => {},
    installTools: () => {},
  });

  expect(await meetings.beginMeetingRecording(undefined as never, { title: 'Weekly' })).toEqual({ id: 'weekly' });
  const ready = meetings.waitLiveTranscribeReady('weekly');
  await new Promise(setImmediate);
  expect(captioned).toEqual([]);
  arrive({ ok: true });
  expect(await ready).toBe(true);
  expect(captioned).toEqual(['weekly']);
  rmSync(dir, { recursive: true });
});
