import { createHash } from 'node:crypto';
import { noteOf } from './film-note';
import type { NarrationTimes } from './narration';
import type { RecordingAnnotation, RecordingRow, RecordingView } from './recording-view';
import { isLocalFileId } from './scanned-names';

/** Everything that an export adds to the film. */
export type ExportContent = Pick<RecordingView, 'voiceover_key' | 'mix_original'> & {
  annotations: RecordingAnnotation[];
  narration: NarrationTimes[];
};

/** A recording that is about to be shared. Its export may only be used while `hasCurrentExport` is true. */
export type RowToShare = RecordingRow & {
  hasCurrentExport: boolean;
  /** Reads the recording again, as it is by then. */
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

/**
 * Returns a fingerprint of the content, which is the same on every computer. Times are rounded, because a shared
 * catalogue stores whole milliseconds.
 */
export const contentFingerprint = (content: ExportContent) => fingerprint(content, Math.round);

/**
 * Returns the mark of an export. The user may edit films from elsewhere in another program, so their exports also note
 * what the film was.
 */
export function exportMark(id: string, content: ExportContent, film: string): string {
  const filmMark = isLocalFileId(id) ? noteOf(film)?.mark : undefined;
  return [contentFingerprint(content), filmMark].filter(Boolean).join(' ');
}

/**
 * Whether the export with this mark was made from this content and film. Earlier versions didn't round the times. If
 * the film is missing, only the content counts.
 */
export function isMadeOf(mark: string, content: ExportContent, film: string): boolean {
  const [made = '', filmMark] = mark.split(' ');
  if (filmMark && film && noteOf(film)?.mark !== filmMark) return false;
  return [contentFingerprint(content), fingerprint(content, (ms) => ms)].includes(made);
}
