/** What live transcription and the rest of the program know of each other. */

import type { SpeechRange } from '../speech/speech-ranges';
import type { RuntimeBudget } from '../speech/tools/runtime-budget';
import type { SpeakerTurn, TranscriptSegment } from '../speech/transcript-segment';

/** A running capture, as far as it matters for its captions. */
export type LiveCapture = {
  /** Its folder, which also takes the working files of its captions. */
  dir: string;
  kind: 'screen' | 'ai' | 'meeting';
  /** What the user is called in the transcript. */
  localName?: string;
  /** When the user's microphone heard speech. */
  micSpeech: SpeechRange[];
  /** The speech tools are still on their way. Captions begin with them. */
  speechTools?: Promise<unknown>;
  /** The captions lack what was said before the speech tools were there, or the last words. */
  captionsCutOff?: boolean;
  /** The capture is over. */
  closing?: boolean;
  /** Once a meeting lies in its library folder. */
  inLibrary?: { id: string; folder: string };
};

/** What was heard of a capture while it ran, for those who write its final transcript. */
export type LiveHearing = {
  /** As the main window shows it. */
  text: string;
  /** The settled caption lines, "[0:07] We will ship it."; empty where captions come window by window. */
  committedProse: string;
  segments: TranscriptSegment[];
  /** Who spoke when, as the live speaker separation numbers the voices. */
  speakerTurns: SpeakerTurn[];
  /** Where the live audio ended; 0 without any. */
  audioEndMs: number;
  /** Stretches of audio whose words could not be recognised. */
  failedWindows: number;
  /** Captions came from a stream of audio, and are a draft; else window by window. */
  isStream: boolean;
  budget?: RuntimeBudget;
  /** Where `restoreLive` finds all this again after a restart. */
  workDir: string;
};

/** The live transcription of all captures. Nothing of it ever stops a capture or fails its end. */
export type LiveTranscription = {
  /** Has the speech server ready before somebody speaks, with the model for whole recordings. Whether it runs then. */
  prepareMeetingTranscribe: () => Promise<boolean>;
  /** Begins to listen to a capture, if nobody does yet. */
  ensureLive: (capture: LiveCapture, id: string) => void;
  /** Whether captions will come; where they won't, the recorder's windows are told why. */
  waitLiveReady: (capture: LiveCapture, id: string) => Promise<boolean>;
  /**
   * At Stop: takes no more audio, hears what is left and shows it. From then on the text on the screen stays until a
   * fuller one comes.
   */
  finishLive: (capture: LiveCapture) => Promise<void>;
  /** The same with the draft that the meeting's folder has got, which may hold more than the screen. */
  pinLiveTranscriptForMeeting: (capture: LiveCapture, draft: string) => void;
  /** Null where nobody has listened. */
  heardLive: (capture: LiveCapture) => LiveHearing | null;
  /** For a meeting that is finished after a restart: what an earlier run had heard, from its `workDir`. */
  restoreLive: (capture: LiveCapture, workDir: string) => void;
  /** Everything that was said, once the last piece is recognised or the limit has passed; 0 is none. */
  drainLive: (capture: LiveCapture, limitMs?: number) => Promise<TranscriptSegment[]>;
  /** Gives back the speech tools that the capture keeps busy. Can be asked for more than once. */
  releaseLiveHold: (capture: LiveCapture) => void;
  /** Ends everything that runs for the capture: nothing of it reaches the disk or a window any more. */
  dropLive: (capture: LiveCapture, id: string) => void;
};
