import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { median } from './measure';

const run = async (program: string, values: string[]) =>
  (await promisify(execFile)(program, values, { maxBuffer: 256 * 1024 * 1024 })).stdout;

const spread = (values: number[]) => [...values].sort((a, b) => a - b);

/** How evenly the pictures of a recording follow each other, by the times that the file gives them. */
export async function frameTimes(file: string) {
  const list = await run('ffprobe', [
    ...['-v', 'error', '-select_streams', 'v:0', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0'],
    file,
  ]);
  const times = spread(
    list
      .split(/[\n,]+/)
      .filter(Boolean)
      .map(Number),
  );
  const gaps = times.slice(1).map((time, index) => (time - (times[index] ?? 0)) * 1000);
  const frameMs = median(gaps);
  const lost = gaps.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / frameMs) - 1), 0);
  const deviations = spread(gaps.map((gap) => Math.abs(gap - frameMs)));
  return {
    frameMs,
    droppedPercent: (100 * lost) / (times.length + lost),
    /** Nineteen of twenty pictures are no further from their place. */
    jitterMs: deviations[Math.floor(deviations.length * 0.95)] ?? 0,
  };
}

/** The moments at which a value that FFmpeg prints for each piece of a stream comes close to its highest. */
async function rises(file: string, range: string[], filter: string[], key: string, close: number): Promise<number[]> {
  const printed = await run('ffmpeg', ['-v', 'fatal', ...range, '-i', file, ...filter, '-f', 'null', '-']);
  const samples = [...printed.matchAll(new RegExp(`pts_time:([\\d.]+)\\s+${key}=(\\S+)`, 'g'))].map(
    ([, time, value]) => ({ time: Number(time), value: value === '-inf' ? Number.NEGATIVE_INFINITY : Number(value) }),
  );
  const least = Math.max(...samples.map(({ value }) => value)) - close;
  return samples
    .filter(({ value }, index) => value > least && (samples[index - 1]?.value ?? value) <= least)
    .map(({ time }) => time);
}

/**
 * How much later than its flash a beep is heard, in milliseconds, in a part of a recording. The flash is white on black
 * in the corner of the picture.
 */
export async function soundAfterPictureMs(file: string, startSeconds: number, seconds: number): Promise<number> {
  const range = ['-ss', String(startSeconds), '-t', String(seconds)];
  const brightness = 'lavfi.signalstats.YAVG';
  const loudness = 'lavfi.astats.Overall.RMS_level';
  const picture = `crop=64:64:32:32,signalstats,metadata=print:key=${brightness}:file=-`;
  const sound = `aresample=48000,asetnsamples=240,astats=metadata=1:reset=1,ametadata=print:key=${loudness}:file=-`;
  const [flashes, beeps] = await Promise.all([
    rises(file, range, ['-an', '-vf', picture], brightness, 100),
    rises(file, range, ['-vn', '-af', sound], loudness, 12),
  ]);
  const delays = flashes.flatMap((flash) => {
    const near = beeps.map((beep) => (beep - flash) * 1000).filter((delay) => Math.abs(delay) < 1000);
    return near.length > 0 ? [near.reduce((a, b) => (Math.abs(a) < Math.abs(b) ? a : b))] : [];
  });
  if (delays.length === 0) throw new Error(`No flash and beep were found in ${file}.`);
  return median(delays);
}
