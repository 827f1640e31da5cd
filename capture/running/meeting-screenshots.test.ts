import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { createPictures } from '../../platform/linux/desktop/pictures';
import { createMeetingScreenshots } from './meeting-screenshots';
import type { MeetingSession } from './running-capture';

const pictures = createPictures();
const slide = sharp({ create: { width: 64, height: 36, channels: 3, background: '#fff' } }).composite([
  { input: { create: { width: 20, height: 20, channels: 3, background: '#036' } }, left: 4, top: 4 },
]);
/** One word on a dark screen. */
const terminal = sharp({ create: { width: 1280, height: 800, channels: 3, background: '#111' } }).composite([
  { input: { create: { width: 60, height: 10, channels: 3, background: '#ccc' } }, left: 16, top: 16 },
]);
const nothing = sharp({ create: { width: 64, height: 36, channels: 3, background: '#777' } });

let session: MeetingSession;
let isPaused = false;
let takeStill = () => slide.clone().png().toBuffer();

beforeEach(() => {
  const dir = mkdtempSync(join(tmpdir(), 'tavlo-shots-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  session = { kind: 'meeting', dir, screenshots: Promise.resolve() } as unknown as MeetingSession;
});

const shown: string[] = [];
const append = createMeetingScreenshots({
  sessions: { get: (id: string) => (id === 'one' ? session : undefined) } as never,
  isPaused: () => isPaused,
  pictures,
  captureRecordedScreenStill: async () => pictures.fromBytes(await takeStill()),
  show: ({ name, stamp }) => shown.push(`${name} at ${stamp}`),
});

test('screenshots are numbered and listed in the order in which they were taken', async () => {
  takeStill = async () => {
    // The second request brings its own picture, and arrives after the user has paused.
    isPaused = true;
    await new Promise((resolve) => setTimeout(resolve, 50));
    return slide.clone().png().toBuffer();
  };
  const [first, second] = await Promise.all([
    append({ id: 'one', elapsedMs: 1_000.4 }),
    append({ id: 'one', elapsedMs: 2_000, jpeg: await terminal.jpeg().toBuffer(), caption: ' The plan ' }),
  ]);
  expect(first).toMatchObject({ file: 'shots/00001.jpg', elapsedMs: 1_000 });
  expect(second).toMatchObject({ file: 'shots/00002.jpg', elapsedMs: 2_000, caption: 'The plan' });
  expect(JSON.parse(readFileSync(join(session.dir, 'shots.json'), 'utf8'))).toEqual({
    version: 1,
    shots: [first, second],
  });
  expect(shown).toEqual(['shots/00001.jpg at 0:01', 'shots/00002.jpg at 0:02']);
  expect((await pictures.fromFile(join(session.dir, first.file))).size).toEqual({ width: 64, height: 36 });
});

type Request = { id?: string; jpeg?: unknown; caption?: string };
type State = Partial<MeetingSession> & { paused?: boolean };
test.each<[what: string, Request, State, message: string]>([
  ['for an unknown meeting', { id: 'two' }, {}, 'Start recording to save a screenshot.'],
  ['for a meeting that has ended', {}, { closing: true }, 'Start recording to save a screenshot.'],
  ['for a paused meeting', {}, { paused: true }, 'Resume recording to take a screenshot.'],
  [
    'for a meeting that no longer waits for screenshots',
    {},
    { screenshotsGivenUp: true },
    'Start recording to save a screenshot.',
  ],
  ['in another format', { jpeg: slide.clone().png().toBuffer() }, {}, 'Screenshot is not a valid JPEG.'],
  ['that is incomplete', { jpeg: Buffer.from([0xff, 0xd8, 1, 2, 3]) }, {}, 'Could not read the screenshot.'],
  ['that shows nothing', { jpeg: nothing.jpeg().toBuffer() }, {}, 'Screenshot looked empty. Try again in a moment.'],
  ['with a caption that is too long', { caption: 'a'.repeat(501) }, {}, 'Caption must be 500 characters or fewer.'],
])('rejects a screenshot %s, and writes nothing', async (_name, request, { paused = false, ...state }, message) => {
  isPaused = paused;
  Object.assign(session, state);
  const jpeg = (await request.jpeg) as Uint8Array | undefined;
  await expect(append({ id: 'one', elapsedMs: 0, ...request, jpeg })).rejects.toThrow(message);
  expect(existsSync(join(session.dir, 'shots'))).toBe(false);
});
