import { toTimedProse } from '../../speech/format-transcript';
import { applyCaptureSpeakerNames, nameByMicrophone } from '../../speech/speaker-names';
import type { SpeechRange } from '../../speech/speech-ranges';
import { labelSegments } from '../../speech/transcript-labels';
import type { TranscriptSegment } from '../../speech/transcript-segment';

type Voices = {
  /** When the microphone heard speech; missing if that wasn't noted, as on a phone. */
  micSpeech?: readonly SpeechRange[];
  localName: string;
};

/** Names the speakers. The user is the voice that the microphone heard or, if that wasn't noted, the only voice. */
export function nameVoices(heard: readonly TranscriptSegment[], { micSpeech, localName }: Voices): TranscriptSegment[] {
  if (micSpeech) return nameByMicrophone(heard, micSpeech, localName);
  const isAlone = new Set(heard.flatMap(({ speaker }) => speaker || [])).size < 2;
  const voices = isAlone ? heard.map((segment) => ({ ...segment, speaker: undefined })) : heard;
  return labelSegments(applyCaptureSpeakerNames(voices, localName), localName);
}

/** Returns the transcript with the names of the speakers; empty if nobody said anything. */
export const transcriptOf = (named: readonly TranscriptSegment[]): string => toTimedProse(named).trim();
