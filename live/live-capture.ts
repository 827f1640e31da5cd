/** The interface between live transcription and the rest of the program. */

import type { SpeechRange } from '../speech/speech-ranges';
import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { SpeakerTurn, TranscriptSegment } from '../speech/transcript-segment';

/** What live captions need to know about a running capture. */
export type LiveCapture = {
  /** The folder of the capture, which also holds the working files of its captions. */
  dir: string;
  kind: 'screen' | 'ai' | 'meeting';
  /** What the user is called in the transcript. */
  localName?: string;
  /** When the user's microphone heard speech. */
  micSpeech: SpeechRange[];
  /** Set while the speech tools are still being installed. Captions begin after that. */
  speechTools?: Promise<unknown>;
  /** The captions lack their beginning, from before the speech tools were ready, or the last words. */
  captionsCutOff?: boolean;
  /** The capture is over. */
  closing?: boolean;
  /** Set once a meeting is stored in its library folder. */
  inLibrary?: { id: string; folder: string };
};

/** The results of live transcription, for writing the final transcript. */
export type LiveTranscriptionResult = {
  /** The text as the main window shows it. Captions from a stream don't name the speakers there. */
  text: string;
  /** The settled caption lines, like "[0:07] We will ship it."; empty if captions come window by window. */
  committedProse: string;
  /** The same speech with its speakers, as far as they are known. */
  segments: TranscriptSegment[];
  /** Who spoke when in the last minute or so, with the numbers that live speaker separation gave the voices. */
  speakerTurns: SpeakerTurn[];
  /** Where the live audio ended; 0 if there was none. */
  audioEndMs: number;
  /**
   * Number of audio windows that may be missing in the text, for example because the disk was full. A window for which
   * the speech tools failed isn't counted: it looks like silence.
   */
  failedWindows: number;
  /** Whether captions came from a stream of audio, which makes them a draft. Otherwise they came window by window. */
  isStream: boolean;
  budget?: RuntimeBudget;
  /** The folder from which `restoreLive` reads all this after a restart. */
  workDir: string;
};

/** The live transcription of all captures. Its failures never stop a capture or prevent it from being saved. */
export type LiveTranscription = {
  /** Starts the speech server before anybody speaks, with the model for recordings. Resolves to whether it runs. */
  prepareMeetingTranscribe: () => Promise<boolean>;
  /** Starts live transcription of a capture unless it has already started. */
  ensureLive: (capture: LiveCapture, id: string) => void;
  /** Resolves to whether there will be captions. If not, the main window shows why. */
  waitLiveReady: (capture: LiveCapture, id: string) => Promise<boolean>;
  /**
   * Called at Stop: transcribes the remaining audio and shows the result. After that, a much shorter text can no longer
   * replace it on the screen.
   */
  finishLive: (capture: LiveCapture) => Promise<void>;
  /** Does the same for the draft from the meeting's folder, if that is longer than the text on the screen. */
  pinLiveTranscriptForMeeting: (capture: LiveCapture, draft: string) => void;
  /** Null if the capture was not transcribed live. */
  liveResultOf: (capture: LiveCapture) => LiveTranscriptionResult | null;
  /** Loads what was heard before a restart from `workDir`, for a meeting that is finished afterwards. */
  restoreLive: (capture: LiveCapture, workDir: string) => void;
  /** Resolves to everything that was said, once all audio is transcribed or the limit has passed. 0 means no limit. */
  drainLive: (capture: LiveCapture, limitMs?: number) => Promise<TranscriptSegment[]>;
  /** Releases the speech tools that the capture uses. Can be called more than once. */
  releaseLiveHold: (capture: LiveCapture) => void;
  /** Stops everything that runs for the capture. Nothing more of it is written to disk or sent to a window. */
  dropLive: (capture: LiveCapture, id: string) => void;
};
