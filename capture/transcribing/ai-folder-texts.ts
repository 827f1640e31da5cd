import { join } from 'node:path';
import { codeOf } from '../../core/user-error';
import { toAiNotes, toProse } from '../../speech/format-transcript';
import { isDiskFull, transcriptionFailureText } from '../../speech/transcribe-error';
import type { TranscriptSegment } from '../../speech/transcript-segment';
import type { CaptureLibrary } from '../capture-store';
import { clearAiJob, isFfmpegFailure, readAiJob, writeAiJob } from '../saving/ai-job';
import { addToTimeline, shotsForNotes } from '../saving/ai-timeline';

/** The transcript of a capture for AI, as it is written to its folder for an assistant. */
export type AiFolderTexts = {
  transcript: string;
  /** The same, arranged by screenshots, or the reason why there is no transcript. */
  notes: string;
};

export const spokenTexts = (folder: string, named: readonly TranscriptSegment[]): AiFolderTexts => ({
  transcript: toProse(named).trim(),
  notes: toAiNotes(named, shotsForNotes(folder)).trim(),
});

export const failureTexts = (error: unknown): AiFolderTexts => ({
  transcript: '',
  notes: `Transcription failed.\n${transcriptionFailureText(error, 'Could not transcribe the audio.')}`,
});

export async function writeFolderTexts(
  folder: string,
  texts: AiFolderTexts,
  writeOwnedText: CaptureLibrary['writeOwnedText'],
) {
  writeOwnedText(join(folder, 'transcript.txt'), `${texts.notes}\n`);
  await addToTimeline(folder, texts);
}

/**
 * Ends the job, unless the reason for the failure can pass. The job is then kept, because the user can't ask for such a
 * transcript again.
 */
export async function endAiJob(folder: string, failure?: unknown): Promise<void> {
  const job = readAiJob(folder);
  if (failure && (isDiskFull(failure) || codeOf(failure) === 'RECORDING_LOCKED')) return;
  if (failure && job?.id && isFfmpegFailure(transcriptionFailureText(failure))) {
    const { id, recovered, micSpeech } = job;
    await writeAiJob(folder, { id, retry: 'ffmpeg', ...(recovered && { recovered }), ...(micSpeech && { micSpeech }) });
  } else await clearAiJob(folder);
}
