import { rm, stat } from 'node:fs/promises';
import { userError } from '../core/user-error';
import { writeWorkingFile } from '../core/working-folder';
import { ffmpegBin, inputFile, SOUND_IN_TIME, wholeFile } from '../library/media/ffmpeg';
import { readingLimitMs } from '../library/media/media-duration';
import { withPlainMedia } from '../library/storage';
import { runTool } from './tools/run-tool';
import { isDiskFull } from './transcribe-error';

/** More than enough even for a long video, besides the time in which a slow drive reads it. */
const LIMIT_MS = 20 * 60_000;
/**
 * The largest possible WAV file, which has room for 37 hours. Without this limit, a damaged or forged video of a few
 * kilobytes could contain a pause of weeks, whose silence fills the disk.
 */
const LARGEST_WAV = 4 * 1024 ** 3;

/**
 * Writes the sound of a video in the format that the speech tools need. Resolves to false if the video has no sound.
 */
export const extractSound = (
  media: string,
  wav: string,
  signal?: AbortSignal,
  largestWav = LARGEST_WAV,
): Promise<boolean> =>
  withPlainMedia(media, (plain, leaving) =>
    extractPlain(plain, wav, signal ? AbortSignal.any([signal, leaving]) : leaving, largestWav),
  );

async function extractPlain(media: string, wav: string, signal: AbortSignal, largestWav: number): Promise<boolean> {
  const program = ffmpegBin();
  if (!program) throw userError('FFMPEG_MISSING', 'ffmpeg is not installed.');
  writeWorkingFile(wav, '');
  const sound = ['-vn', '-af', SOUND_IN_TIME, '-ar', '16000', '-ac', '1', '-c:a', 'pcm_s16le'];
  const format = [...sound, '-fs', String(largestWav), '-f', 'wav'];
  const unreadable = (cause?: unknown) =>
    userError('SOUND_UNREADABLE', 'The sound of this recording could not be read.', cause);
  const run = (...parameters: string[]) =>
    runTool(program, ['-nostdin', '-v', 'error', '-y', ...parameters], {
      signal,
      limitMs: LIMIT_MS + readingLimitMs(media),
      limitMessage: 'Transcription timed out. The saved recording can be retried.',
    });
  /**
   * Reads a file whose sound is damaged in places, which then are silent. The sound is first copied as it is: the copy
   * only succeeds if the whole file could be read, so a failing drive isn't mistaken for damage.
   */
  async function extractDamaged() {
    const copy = `${wav}.mka`;
    try {
      await run(...wholeFile(media), '-vn', '-sn', '-c', 'copy', copy);
      await run(...inputFile(copy), ...format, wav);
    } finally {
      await rm(copy, { force: true });
    }
  }
  try {
    await run(...wholeFile(media), ...format, wav).catch((error) => {
      if (!hasEnded(error) || isDiskFull(error)) throw error;
      return extractDamaged();
    });
    if ((await stat(wav)).size >= largestWav) throw unreadable();
    return true;
  } catch (error) {
    signal.throwIfAborted();
    const said = error instanceof Error ? error.message : '';
    if (said.includes('does not contain any stream')) return false;
    if (!hasEnded(error) || isDiskFull(error)) throw error;
    throw unreadable(error);
  }
}

const hasEnded = (error: unknown) => (error as { exitCode?: number }).exitCode !== undefined;
