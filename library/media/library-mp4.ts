import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeStateFileSync } from '../../core/state-file';
import { namesIn } from '../folders';
import { safeFileId } from '../safe-file-id';

/** Notes about the recordings that still have to be converted to MP4. */

/** How many conversions run at the same time. */
export const CONCURRENCY = 2;

const JOB_ENDING = '.mp4-job.json';

type Mp4Job = {
  pending: true;
  id: string;
  /** The account that owns the recording. Notes of earlier versions don't have it. */
  accountId?: string;
  /** The film of a capture that has just been saved. */
  film?: string;
  /**
   * The file that was replaced by the MP4 and may still exist, and `by`, the key of the MP4. Notes of earlier versions
   * don't have that key.
   */
  replaced?: { key: string; path: string; by?: string };
  /** How often FFmpeg has failed to convert it. */
  tries?: number;
};

const jobName = (id: string): string => `${safeFileId(id)}${JOB_ENDING}`;

export function writeJob(folder: string, job: Omit<Mp4Job, 'pending'>): void {
  mkdirSync(folder, { recursive: true });
  writeStateFileSync(join(folder, jobName(job.id)), JSON.stringify({ pending: true, ...job }, null, 2));
}

export const readJob = (folder: string, id: string): Mp4Job | null => readJobFile(join(folder, jobName(id)));

export function clearJob(folder: string, id: string): void {
  rmSync(join(folder, jobName(id)), { force: true });
}

export function listJobs(folder: string): Mp4Job[] {
  const names = namesIn(folder).filter((name) => name.endsWith(JOB_ENDING));
  return names.map((name) => readJobFile(join(folder, name))).filter((job) => job !== null);
}

function readJobFile(path: string): Mp4Job | null {
  try {
    const job = JSON.parse(readFileSync(path, 'utf8')) as Partial<Mp4Job> | null;
    return job?.pending === true && typeof job.id === 'string' && job.id ? (job as Mp4Job) : null;
  } catch {
    return null;
  }
}

export function rowPatchForMp4({ key, path }: { key: string; path: string }) {
  return { mime_type: 'video/mp4', video_key: key, video_path: path };
}
