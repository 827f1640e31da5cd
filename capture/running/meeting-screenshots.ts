import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { writeStateFile } from '../../core/state-file';
import { userError } from '../../core/user-error';
import type { MeetingView } from '../../library/meeting-view';
import type { Picture, Pictures } from '../../platform';
import { shotName } from '../../speech/format-transcript';
import { isBlankFrame, noPictureError } from '../sources/screen-still';
import { resolveMeetingSession } from './find-capture';
import { type ShownNoteSnapshot, shownPicture } from './live-notes';
import type { MeetingSession, SessionMap } from './running-capture';

export type MeetingScreenshotRequest = {
  id: string;
  elapsedMs: number;
  /** A frame of the recorded film. Without one a picture of the screen is taken. */
  jpeg?: Uint8Array;
  caption?: string;
};

/** A stored screenshot, with its path in the meeting's folder. */
export type StoredScreenshot = Omit<MeetingView['screenshots'][number], 'url'>;

const JPEG_QUALITY = 85;
const LARGEST_JPEG = 15 * 1024 * 1024;
const LONGEST_CAPTION = 500;

const unreadable = (cause?: unknown) => userError('INVALID_JPEG', 'Could not read the screenshot.', cause);
const notRecording = () => userError('NOT_RECORDING', 'Start recording to save a screenshot.');

type Outside = {
  sessions: SessionMap;
  isPaused: () => boolean;
  pictures: Pick<Pictures, 'fromBytes'>;
  /** Takes a picture of the screen or window that is being recorded. */
  captureRecordedScreenStill: () => Promise<Picture>;
  /** Shows the picture beside the running meeting. */
  show: (screenshot: ShownNoteSnapshot) => void;
};

/**
 * Stores the screenshots that the user takes of a meeting. They stay beside its media until both move to the meeting's
 * folder.
 */
export function createMeetingScreenshots({ sessions, isPaused, pictures, captureRecordedScreenStill, show }: Outside) {
  const taken = new WeakMap<MeetingSession, StoredScreenshot[]>();

  async function frameOf(jpeg: unknown): Promise<Picture> {
    if (!(jpeg instanceof Uint8Array)) throw userError('INVALID_JPEG', 'Screenshot must be a JPEG buffer.');
    if (jpeg.length > LARGEST_JPEG) throw userError('JPEG_TOO_LARGE', 'Screenshot is too large.');
    if (jpeg[0] !== 0xff || jpeg[1] !== 0xd8) throw userError('INVALID_JPEG', 'Screenshot is not a valid JPEG.');
    const picture = await pictures.fromBytes(jpeg);
    if (picture.empty) throw unreadable();
    if (await isBlankFrame(picture).catch((error) => Promise.reject(unreadable(error)))) throw noPictureError();
    return picture;
  }

  /** Always encodes the picture again, so that a file in a meeting contains nothing but a picture. */
  async function encoded(picture: Picture): Promise<Uint8Array> {
    const jpeg = await picture.jpeg(JPEG_QUALITY).catch((error) => Promise.reject(unreadable(error)));
    if (jpeg.length > LARGEST_JPEG) throw userError('JPEG_TOO_LARGE', 'Screenshot is too large.');
    return jpeg;
  }

  async function store(session: MeetingSession, request: MeetingScreenshotRequest): Promise<StoredScreenshot> {
    if (session.closing) throw notRecording();
    // A frame of the film was taken while the recording ran, even if it arrives after a pause.
    if (request.jpeg === undefined && isPaused()) {
      throw userError('NOT_RECORDING', 'Resume recording to take a screenshot.');
    }
    const caption = request.caption?.trim() ?? '';
    if (caption.length > LONGEST_CAPTION) {
      throw userError('INVALID_CAPTION', 'Caption must be 500 characters or fewer.');
    }
    const picture = request.jpeg === undefined ? await captureRecordedScreenStill() : await frameOf(request.jpeg);
    const jpeg = await encoded(picture);
    // Ending a meeting waits a limited time for screenshots, so its folder may already be gone.
    if (session.screenshotsGivenUp || !existsSync(session.dir)) throw notRecording();

    const before = taken.get(session) ?? [];
    const shot: StoredScreenshot = {
      file: `shots/${shotName(before.length + 1)}`,
      elapsedMs: Math.max(0, Math.round(Number(request.elapsedMs) || 0)),
      created_at: new Date().toISOString(),
      ...(caption && { caption }),
    };
    await mkdir(join(session.dir, 'shots'), { recursive: true, mode: 0o700 });
    await writeStateFile(join(session.dir, shot.file), jpeg);
    const shots = [...before, shot];
    await writeStateFile(join(session.dir, 'shots.json'), `${JSON.stringify({ version: 1, shots }, null, 2)}\n`);
    taken.set(session, shots);
    show(shownPicture(shot.file, shot.elapsedMs, jpeg));
    return shot;
  }

  return async function appendMeetingScreenshot(request: MeetingScreenshotRequest): Promise<StoredScreenshot> {
    const { session } = resolveMeetingSession(sessions, request.id) ?? {};
    if (!session) throw notRecording();
    // Stores them one at a time, so that their numbers follow the order in which they were taken.
    const stored = session.screenshots.then(() => store(session, request));
    session.screenshots = stored.catch(() => {});
    return stored;
  };
}
