import { toTimedProse } from '../../speech/format-transcript';
import { applyCaptureSpeakerNames, nameByMicrophone } from '../../speech/speaker-names';
import type { SpeechRange } from '../../speech/speech-ranges';
import { labelSegments } from '../../speech/transcript-labels';
import type { TranscriptSegment } from '../../speech/transcript-segment';

type Voices = {
  /** When the microphone heard speech; missing where nobody has noted that, as on a phone. */
  micSpeech?: readonly SpeechRange[];
  localName: string;
};

/** Who said what: the user is the voice that the microphone heard. What it didn't hear is not guessed to be theirs. */
export function nameVoices(heard: readonly TranscriptSegment[], { micSpeech, localName }: Voices): TranscriptSegment[] {
  if (micSpeech) return nameByMicrophone(heard, micSpeech, localName);
  const isAlone = new Set(heard.flatMap(({ speaker }) => speaker || [])).size < 2;
  const voices = isAlone ? heard.map((segment) => ({ ...segment, speaker: undefined })) : heard;
  return labelSegments(applyCaptureSpeakerNames(voices, localName), localName);
}

/** The transcript of what named voices say. Empty when nobody said anything. */
export const transcriptOf = (named: readonly TranscriptSegment[]): string => toTimedProse(named).trim();
