import { forEachInSlices } from '../core/for-each-in-slices';
import { collapseLine, linesToCollapse } from '../speech/looped-speech';

/**
 * Removes the repetitions that a speech recogniser writes when it runs into a loop. Works in short steps, so that a
 * long transcript doesn't block the process.
 */
export async function collapseTranscript(transcript: string): Promise<string> {
  const lines: string[] = [];
  await forEachInSlices(linesToCollapse(transcript), (line) => {
    lines.push(collapseLine(line));
  });
  return lines.join('\n');
}
