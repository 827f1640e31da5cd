import type { MurriBridge } from '../../app/operations';
import type { Stroke } from '../../capture/drawing/annotations';
import type { RecorderConfig, StopSource } from '../../capture/recorder/recorder-messages';
import type { RecordingView } from '../../library/recording-view';
import type { Point } from '../../platform';
import type { RecordingClock } from './recording-clock';
import type { Screenshots } from './screenshots';

/** What the recorder page and the capture that it runs need of each other. */

export type CaptureHost = {
  murri: MurriBridge;
  clock: RecordingClock;
  isDrawing: () => boolean;
  strokes: () => readonly Stroke[];
  webcamPlace: () => Point | null;
  /** How wide the main window shows the picture, in pixels; 0 while nobody looks. */
  mirrorWidth: () => number;
  /** Tells the user what is missing, without an end to the capture. */
  setNotice: (text: string) => void;
  /** Takes a notice back, unless another has replaced it. */
  clearNotice: (text: string) => void;
  /** How loud it is, as bars. */
  showLevels: (levels: number[]) => void;
  log: (event: string, fields?: Record<string, unknown>) => void;
  /** Takes the countdown off the screen, and settles when it is gone: not every system leaves it out of a recording. */
  clearScreen: () => Promise<unknown>;
  /** The encoder runs: from now on time counts, and a little has been recorded before. */
  wentLive: (leadMs?: number) => void;
  requestStop: (source: StopSource) => void;
};

type SaveFacts = { durationMs: number; stopRequestedAt: number; source?: StopSource };

/** One attempt at a recording, from the request for the display to the release of the last device. */
export type Capture = {
  /** Empty until the main process has opened a session. */
  sessionId: () => string;
  /**
   * Opens everything that the capture needs, so that it can begin at once. Fails with a sentence for the user. Ended
   * quietly when somebody stopped the capture meanwhile, as its start is.
   */
  prepare: () => Promise<void>;
  start: () => Promise<void>;
  /** Nothing that still arrives is kept after this. */
  stop: () => void;
  pause: () => void;
  resume: () => void;
  freeze: () => Promise<void>;
  drain: () => Promise<void>;
  save: (facts: SaveFacts) => Promise<RecordingView | null>;
  /** Lets go of every device. */
  release: () => void;
  /** Drops what the main process holds of the capture. */
  cancel: () => Promise<void>;
  noteSnapshot: () => Promise<void>;
  /** Only of a capture for AI. */
  screenshots?: Pick<Screenshots, 'status' | 'shoot' | 'setAutomatic' | 'setIntervalSec'>;
};

export type CreateCapture = (host: CaptureHost, config: RecorderConfig) => Capture;
