import { createHash } from 'node:crypto';
import type { NarrationTimes } from './narration';
import type { RecordingAnnotation, RecordingRow, RecordingView } from './recording-view';

/** All that an export shows and plays beside the film. */
export type ExportContent = Pick<RecordingView, 'voiceover_key' | 'mix_original'> & {
  annotations: RecordingAnnotation[];
  narration: NarrationTimes[];
};

/** A recording on its way to others. They get its export only as long as that shows what the recording is now. */
export type RowToShare = RecordingRow & {
  hasCurrentExport: boolean;
  /** The recording as it is by then. */
  again: () => Promise<RecordingRow | null>;
};

const fingerprint = (
  { annotations, narration, voiceover_key, mix_original }: ExportContent,
  timeOf: (ms: number) => number,
): string => {
  const drawn = annotations.map(({ id, tool, color, size, points = [], text = '', startMs = 0, durationMs = 0 }) => {
    const shape = [tool, color, size, points.map(({ x, y }) => [x, y]), text];
    return JSON.stringify([id, ...shape, timeOf(startMs), timeOf(durationMs)]);
  });
  const spoken = narration.map(({ id, startMs, durationMs }) => JSON.stringify([id, startMs, durationMs]));
  const content = JSON.stringify([drawn.sort(), spoken.sort(), voiceover_key, mix_original]);
  return createHash('sha256').update(content).digest('hex').slice(0, 16);
};

/** The same for the same content, on every computer. A shared catalogue has whole milliseconds only. */
export const contentMark = (content: ExportContent) => fingerprint(content, Math.round);

/** Whether an export with this mark shows that. Earlier versions took the times as they were. */
export const isMadeOf = (mark: string, content: ExportContent) =>
  [contentMark(content), fingerprint(content, (ms) => ms)].includes(mark);
