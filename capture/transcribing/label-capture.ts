import { toTimedProse } from '../../speech/format-transcript';
import { applyCaptureSpeakerNames } from '../../speech/speaker-names';
import type { SpeechRange } from '../../speech/speech-ranges';
import { labelSegments } from '../../speech/transcript-labels';
import type { TranscriptSegment } from '../../speech/transcript-segment';

/** The transcript, with who said what: the user is the voice that the microphone heard. Empty when nobody said anything. */
export function labelCapture(
  heard: readonly TranscriptSegment[],
  { micSpeech, localName }: { micSpeech: readonly SpeechRange[]; localName: string },
): string {
  return toTimedProse(labelSegments(applyCaptureSpeakerNames(heard, localName, micSpeech), localName)).trim();
}
