import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonRecord } from '../../core/state-file';
import { ffmpegBin } from '../../library/media/ffmpeg';
import type { SpeechRange } from '../../speech/speech-ranges';
import { writeJson } from '../running/screen-staging';

/** Exists in the folder of a recording for AI until the recording is transcribed. */
export const FOLDER_JOB_NAME = 'ai-job.json';

type FolderJob = {
  pending: true;
  /** The recording's id. */
  id: string;
  audio: 'audio.webm';
  /** Whether the capture was interrupted and recovered later. */
  recovered?: true;
  /** What was missing at the last attempt. */
  retry?: 'ffmpeg';
  /** Only for people who look into the folder. Tavlo never runs this path, because others can write the file. */
  ffmpegPath: string;
  /** When the microphone heard the user speak. */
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

/** Returns null if there is nothing to do. */
export function readAiJob(folder: string): Partial<FolderJob> | null {
  const job = readJsonRecord(jobPath(folder)) as Partial<FolderJob> | null;
  return job?.pending === true || job?.retry === 'ffmpeg' ? job : null;
}

export const clearAiJob = (folder: string): Promise<void> => rm(jobPath(folder), { force: true });

/** Whether the notes say that FFmpeg was missing. */
export const isFfmpegFailure = (notes: string): boolean => /missing ffmpeg|ffmpeg is not installed/i.test(notes);
