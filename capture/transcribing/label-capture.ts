import { toTimedProse } from '../../speech/format-transcript';
import { applyCaptureSpeakerNames } from '../../speech/speaker-names';
import type { SpeechRange } from '../../speech/speech-ranges';
import { labelSegments } from '../../speech/transcript-labels';
import type { TranscriptSegment } from '../../speech/transcript-segment';

/** Who said what: the user is the voice that the microphone heard. The transcript is empty when nobody said anything. */
export function labelCapture(
  heard: readonly TranscriptSegment[],
  { micSpeech, localName }: { micSpeech: readonly SpeechRange[]; localName: string },
): { segments: TranscriptSegment[]; transcript: string } {
  const segments = labelSegments(applyCaptureSpeakerNames(heard, localName, micSpeech), localName);
  return { segments, transcript: toTimedProse(segments).trim() };
}
