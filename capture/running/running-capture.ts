import type { LibraryContext } from '../../account/library-context';
import type { SpeechRange } from '../../speech/speech-ranges';
import type { CaptureRow } from '../saving/move-into-library';
import type { TimingCheckpoint } from './screen-staging';

/** A picture that the user put into the notes during a capture. */
export type NoteShot = {
  /** `note-001.jpg`. */
  name: string;
  /** Its path in the staging folder. */
  file: string;
  /** Recorded time at which it was taken. */
  elapsedMs: number;
  /** How the notes link to it: `note-shots/<session>/note-001.jpg`. */
  rel: string;
};

/** A file of its own beside the media. */
export type WaitingFile = { length: number; write: () => Promise<unknown> };

/** What the main process knows about each running capture. */
export type SessionBasis = {
  /** The account and library that the capture belongs to. */
  context: LibraryContext;
  /** The staging folder. If a stored meeting is processed again, this is its folder in the library. */
  dir: string;
  /** The file that pieces of media are added to. */
  media: string;
  mime: string;
  /** The last write of media. Further writes wait for it. */
  writes: Promise<unknown>;
  /** Pieces of media and screenshots that aren't written to the disk yet, in order. */
  unwritten: (Uint8Array | WaitingFile)[];
  /** Why they couldn't be written. Until they are, the session stays, and recovery must not take its folder. */
  writeError?: unknown;
  timing?: Partial<TimingCheckpoint>;
  /** When the microphone heard the user speak. */
  micSpeech: SpeechRange[];
  /** What the user wrote and pasted during the capture, as markdown. */
  userNotes: string;
  noteShots: NoteShot[];
  /** Whether the user has worked in private at any time since the capture began. */
  isPrivate: boolean;

  /** The recorder that began this session. Missing if the session was restored from saved files. */
  recorderNumber?: number;
  /** The capture is over: it gets no more notes, timing or pictures. */
  closing?: boolean;
  /** Set while the capture is being saved or discarded. */
  ending?: 'finish' | 'cancel';
};

/** What a recorder reports about the picture that it records. */
export type PictureFacts = { quality?: string; width?: number; height?: number };

export type ScreenSession = SessionBasis &
  PictureFacts & {
    kind: 'screen';
    /** The move into the library while it is in progress. Late pieces wait for it. */
    moving?: Promise<unknown>;
    /** The row of the video once it is in the library. If saving fails after that, it continues from here. */
    committed?: CaptureRow;
  };

/** A capture for AI: sound, and numbered screenshots, which are written one after the other. */
export type AiSession = SessionBasis & PictureFacts & { kind: 'ai' };

/** What is known about a meeting before it is stored. It is also kept in the staging folder. */
export type MeetingFacts = {
  /** ISO-8601 */
  startedAt: string;
  titleHint: string;
  calendarProvider: string;
  calendarEventId: string;
  joinUrl: string;
  /** The service of the call. */
  joinKind: string;
  attendees: string[];
  /** The user's name in the transcript. */
  localName: string;
};

/** A running meeting, or a stored one that is processed again. */
export type MeetingSession = SessionBasis &
  MeetingFacts & {
    kind: 'meeting';
    /** Whether the screen is recorded, too. */
    video: boolean;
    /** The last screenshot that is being stored. Further ones wait for it. */
    screenshots: Promise<unknown>;
    /** Set when the end of the meeting no longer waits for screenshots. Late ones aren't stored. */
    screenshotsGivenUp?: boolean;
    /** How many seconds the computer had been on when the meeting began. Unlike the clock, this is never corrected. */
    beganAtUptime?: number;
    /** When the meeting ended. A retry keeps this time, so that the meeting doesn't get longer. */
    endedAt?: string;
    /** The installation of the speech tools, if it is still running. Captions begin after it. */
    speechTools?: Promise<unknown>;
    /** Whether the captions lack what was said before the speech tools were installed, or the last words. */
    captionsCutOff?: boolean;
    /** The stored meeting to which this interrupted recording belongs. */
    completes?: { id: string; folder: string };
    /** This meeting's entry in the list of meetings, and the typed notes that are stored in it. */
    listed?: { id: string; folder: string; userNotes: string };
    /** Set while the meeting is in its library folder and processed in the background. */
    inLibrary?: { id: string; folder: string };
  };

export type CaptureSession = ScreenSession | AiSession | MeetingSession;
export type SessionOf<Kind extends CaptureSession['kind']> = Extract<CaptureSession, { kind: Kind }>;

/** The main process's captures by session id, the oldest first. */
export type SessionMap = Map<string, CaptureSession>;
export type FoundSession<Session extends CaptureSession = CaptureSession> = { id: string; session: Session };
