import type { MurriBridge } from '../../app/operations';
import type { Stroke } from '../../capture/drawing/annotations';
import type { RecorderConfig, StopSource } from '../../capture/recorder/recorder-messages';
import type { RecordingView } from '../../library/recording-view';
import type { Point } from '../../platform';
import type { RecordingClock } from './recording-clock';
import type { Screenshots } from './screenshots';

/** The interface between the recorder page and the capture that it runs. */

export type CaptureHost = {
  murri: MurriBridge;
  clock: RecordingClock;
  isDrawing: () => boolean;
  strokes: () => readonly Stroke[];
  webcamPlace: () => Point | null;
  /** The width in pixels at which the main window shows the picture; 0 while it doesn't show it. */
  mirrorWidth: () => number;
  /** Tells the user what is missing, while the capture goes on. */
  setNotice: (text: string) => void;
  /** Removes a notice, unless another one has replaced it. */
  clearNotice: (text: string) => void;
  /** Shows the sound level as bars. */
  showLevels: (levels: number[]) => void;
  log: (event: string, fields?: Record<string, unknown>) => void;
  /** Removes the countdown from the screen, and resolves when it is gone. Some systems would record it. */
  clearScreen: () => Promise<unknown>;
  /** Called when the recording is running. `leadMs` is how long it has already been recording. */
  onRecordingStarted: (leadMs?: number) => void;
  requestStop: (source: StopSource) => void;
};

type SaveFacts = { durationMs: number; stopRequestedAt: number; source?: StopSource };

/** One attempt at a recording, from the request for the display to the release of the last device. */
export type Capture = {
  /** The session in the main process. Empty before the recording has begun, and after it was discarded. */
  sessionId: () => string;
  /**
   * Opens everything that the capture needs, so that it can begin at once. Like `start`, it rejects with a message for
   * the user, but resolves if the capture was stopped meanwhile.
   */
  prepare: () => Promise<void>;
  start: () => Promise<void>;
  /**
   * Ends a start that is still under way. Devices that open after this are not used. To end a recording, call `freeze`.
   */
  stop: () => void;
  pause: () => void;
  resume: () => void;
  /** Ends the recording at this moment: encodes what was captured until now, and releases every device. */
  freeze: () => Promise<void>;
  /** Waits until everything that belongs to the recording has arrived in the main process. */
  drain: () => Promise<void>;
  save: (facts: SaveFacts) => Promise<RecordingView | null>;
  /** Releases every device. */
  release: () => void;
  /** Discards what the main process has stored of the capture. */
  cancel: () => Promise<void>;
  noteSnapshot: () => Promise<void>;
  /** Only set for captures for AI. */
  screenshots?: Pick<Screenshots, 'status' | 'shoot' | 'setAutomatic' | 'setIntervalSec'>;
};

export type CreateCapture = (host: CaptureHost, config: RecorderConfig) => Capture;
