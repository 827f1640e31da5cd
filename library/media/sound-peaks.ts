import { createPool } from '../../core/job-pool';
import { statOf } from '../folders';
import { withPlainMedia } from '../storage';
import { ffmpegBin, inputFile, SOUND_IN_TIME, spawnFfmpegAsync } from './ffmpeg';
import { probeDurationMs } from './media-duration';

/** Enough for a waveform, and few enough for FFmpeg to read hours of sound in seconds. */
const SAMPLES_PER_SECOND = 8_000;
const LIMIT_MS = 300_000;

/**
 * Returns how loud a film or sound gets in each of `count` parts, between 0 and 1. Returns null if that can't be
 * measured.
 */
async function readPeaks(plain: string, count: number, signal: AbortSignal): Promise<number[] | null> {
  const program = ffmpegBin();
  const lengthMs = program ? await probeDurationMs(plain) : 0;
  if (!lengthMs) return null;
  const stretch = Math.ceil((lengthMs * SAMPLES_PER_SECOND) / 1000 / count);
  const filters = [
    'pan=mono|c0=c0',
    `${SOUND_IN_TIME}:osr=${SAMPLES_PER_SECOND}`,
    `asetnsamples=n=${stretch}:p=0`,
    'astats=metadata=1:reset=1:measure_perchannel=none:measure_overall=Peak_level',
    'ametadata=mode=print:key=lavfi.astats.Overall.Peak_level:file=-',
  ].join();
  const parameters = ['-v', 'error', '-vn', ...inputFile(plain), '-map', '0:a:0', '-af', filters, '-f', 'null', '-'];
  const { status, stdout } = await spawnFfmpegAsync(program, parameters, LIMIT_MS, signal);
  const decibels = [...stdout.matchAll(/Peak_level=(\S+)/g)].map(([, level]) => Number.parseFloat(level ?? ''));
  // FFmpeg can measure the sound of a damaged recording and still report an error.
  if (status === null || decibels.length === 0) return null;
  return Array.from({ length: count }, (_, index) => {
    const level = decibels[index] ?? Number.NaN; // silence is "-inf"
    return Number.isNaN(level) ? 0 : Math.min(1, 10 ** (level / 20));
  });
}

/** Reads each file once, one after another. Doesn't begin while something is being recorded. */
export function createSoundPeaks(whenNoCapture: () => Promise<void>) {
  const turns = createPool(1);
  const known = new Map<string, number[]>();
  return (path: string, count: number, signal = new AbortController().signal): Promise<number[] | null> =>
    turns.enqueue(async () => {
      await whenNoCapture();
      signal.throwIfAborted();
      const { size, mtimeMs } = statOf(path) ?? {};
      const name = [count, size, mtimeMs, path].join(' ');
      const peaks =
        known.get(name) ??
        (await withPlainMedia(path, (plain, leaving) => readPeaks(plain, count, AbortSignal.any([signal, leaving]))));
      if (peaks) known.set(name, peaks);
      return peaks;
    });
}
