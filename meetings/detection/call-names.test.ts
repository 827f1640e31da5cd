import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { CaptureSession } from '../../capture/running/running-capture';
import { metaPath } from '../../capture/running/screen-staging';
import type { CaptureSourcePreview, Picture } from '../../platform';
import { createCallNames, parseMeetNames } from './call-names';

afterEach(() => vi.useRealTimers());

test('finds the names in a call window, without the other words on its page', () => {
  const lines = [
    'Ann Lee (You)',
    'Bo Adler Presenting',
    'MEETING HOST',
    'Zoé O’Neill-Díaz',
    'Leave call',
    'Cookies Policy',
    'in the meeting',
    'Bob',
    'Marie',
    '10:42',
    'Bo Adler',
  ];
  expect(parseMeetNames(lines)).toEqual(['Ann Lee', 'Bo Adler', 'Zoé O’Neill-Díaz', 'Marie']);
});

test('reads the widest call window once, a minute into the meeting, and adds its people to the meeting', async () => {
  vi.useFakeTimers();
  const dir = mkdtempSync(join(tmpdir(), 'call-names-'));
  const picture = (width: number) =>
    ({ empty: false, size: { width, height: 10 }, png: async () => Buffer.from(`picture ${width}`) }) as Picture;
  const window = (title: string, width: number) =>
    ({ id: `window:${width}`, kind: 'window', title, thumbnail: picture(width) }) as CaptureSourcePreview;
  const sources = vi.fn(async () => [
    window('Meet - abc-defg-hij', 640),
    window('Meet - Planning', 960),
    window('Notes', 1200),
  ]);
  const meeting = { kind: 'meeting', dir, attendees: ['Ann Lee'] } as unknown as CaptureSession;
  const read = vi.fn(async (path: string) => {
    expect(readFileSync(path, 'utf8')).toBe('picture 960');
    return [{ text: 'Noa Adler' }, { text: 'ann lee' }, { text: 'Marie' }];
  });
  const names = createCallNames({
    platform: { name: 'linux', capture: { sources } as never },
    sessions: () => new Map([['a', meeting]]),
    recognition: { prepare: () => {}, read },
  });
  names.startMeetUiWatch('stopped');
  names.startMeetUiWatch('a');
  names.stopMeetUiWatch('stopped');
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  await vi.waitFor(() => expect(existsSync(metaPath(dir))).toBe(true));
  expect(JSON.parse(readFileSync(metaPath(dir), 'utf8')).attendees).toEqual(['Ann Lee', 'Noa Adler']);
  expect(read).toHaveBeenCalledOnce();
  rmSync(dir, { recursive: true });
});
