import { useMemo } from 'react';
import { parseTranscriptForDisplay } from '../transcript/transcript-display';
import { ReadTranscript } from '../transcript/transcript-lines';

/** Shows who said what in a meeting. */
export function MeetingTranscriptView({ text, names }: { text: string; names: readonly string[] }) {
  const lines = useMemo(
    () =>
      parseTranscriptForDisplay(text).map(({ stamp, speaker, text }) => ({
        stamp: stamp || null,
        speaker: speaker || null,
        text,
      })),
    [text],
  );
  return <ReadTranscript lines={lines} names={names} />;
}
