import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonRecord } from '../../core/state-file';
import { ffmpegBin } from '../../library/media/ffmpeg';
import type { SpeechRange } from '../../speech/speech-ranges';
import { writeJson } from '../running/screen-staging';

/** Lies in the folder of a recording for AI as long as nobody has written down what is said in it. */
export const FOLDER_JOB_NAME = 'ai-job.json';

type FolderJob = {
  pending: true;
  /** The recording's. */
  id: string;
  audio: 'audio.webm';
  /** The capture was interrupted, and came into the library later. */
  recovered?: true;
  /** What the last attempt lacked. */
  retry?: 'ffmpeg';
  /** For people who look into the folder. A path in a file that others can write is never run. */
  ffmpegPath: string;
  /** When the user's own microphone heard somebody. */
  micSpeech?: SpeechRange[];
};

const jobPath = (folder: string) => join(folder, FOLDER_JOB_NAME);

export const writeAiJob = (folder: string, job: Omit<FolderJob, 'pending' | 'audio' | 'ffmpegPath'>): Promise<void> =>
  writeJson(jobPath(folder), {
    pending: true,
    audio: 'audio.webm',
    ...job,
    ffmpegPath: ffmpegBin(),
  } satisfies FolderJob);

/** Null when there is nothing to be done. */
export function readAiJob(folder: string): Partial<FolderJob> | null {
  const job = readJsonRecord(jobPath(folder)) as Partial<FolderJob> | null;
  return job?.pending === true || job?.retry === 'ffmpeg' ? job : null;
}

export const clearAiJob = (folder: string): Promise<void> => rm(jobPath(folder), { force: true });

/** Whether notes tell that FFmpeg was missing. */
export const isFfmpegFailure = (notes: string): boolean => /missing ffmpeg|ffmpeg is not installed/i.test(notes);
