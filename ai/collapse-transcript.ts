import { inSlices } from '../core/in-slices';
import { collapseLine, linesToCollapse } from '../speech/looped-speech';

/** Takes the recogniser's loops out of a transcript, however long, and lets everything else have its turn in between. */
export async function collapseTranscript(transcript: string): Promise<string> {
  const lines: string[] = [];
  await inSlices(linesToCollapse(transcript), (line) => {
    lines.push(collapseLine(line));
  });
  return lines.join('\n');
}
