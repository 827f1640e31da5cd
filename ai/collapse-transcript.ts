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

/**
 * Does the same for a summary, but keeps its lists. Blanks at the beginning of a line make it a part of the item above,
 * and nobody speaks in "It moves to June. Reason: the app is late."
 */
export const collapseSummary = (summary: string) =>
  summary.trim() && summary.replace(/\S.*\S/g, (text) => collapseLine(text));
