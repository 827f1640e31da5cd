import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { median } from './measure';
import { CLOCK, CLOCK_TURNS_AFTER_MS, SCENE_SIZE } from './recorded-scene';

/** In decibels. */
const AUDIBLE = -60;
/** The clock at a certain time is derived from all frames that are closer to it than this. */
const NEAR_MS = 5000;

const run = async (program: string, values: string[]) =>
  (await promisify(execFile)(program, values, { encoding: 'buffer', maxBuffer: 256 * 1024 * 1024 })).stdout;

const spread = (values: number[]) => [...values].sort((a, b) => a - b);
const partOf = (values: number[], part: number) => spread(values)[Math.floor(values.length * part)] ?? 0;

/** Returns the times of all frames in milliseconds. */
async function pictureTimes(file: string): Promise<number[]> {
  const entries = ['-select_streams', 'v:0', '-show_entries', 'packet=pts_time', '-of', 'csv=p=0'];
  const list = await run('ffprobe', ['-v', 'error', ...entries, file]);
  const times = list.toString().split(/[\n,]+/);
  return spread(times.filter(Boolean).map((time) => Number(time) * 1000));
}

/** Measures how evenly the frames of a recording follow each other, according to their times in the file. */
export async function frameTimes(file: string) {
  const times = await pictureTimes(file);
  const gaps = times.slice(1).map((time, index) => time - (times[index] ?? 0));
  const frameMs = median(gaps);
  const lost = gaps.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / frameMs) - 1), 0);
  return {
    droppedPercent: (100 * lost) / (times.length + lost),
    /** 95 % of the gaps between frames differ from the usual one by no more than this. */
    jitterMs: partOf(
      gaps.map((gap) => Math.abs(gap - frameMs)),
      0.95,
    ),
  };
}

/** Reads the clock in the scene's corner from each frame. */
async function clockTimes(file: string): Promise<number[]> {
  const [width, height] = [CLOCK.bits * CLOCK.squarePx, CLOCK.squarePx];
  const corner = `crop=iw*${width}/${SCENE_SIZE.width}:ih*${height}/${SCENE_SIZE.height}:0:0`;
  const filter = `${corner},scale=${CLOCK.bits}:1:flags=area,format=gray`;
  const values = ['-v', 'fatal', '-i', file, '-an', '-vf', filter, '-fps_mode', 'passthrough', '-f', 'rawvideo', '-'];
  const squares = await run('ffmpeg', values);
  return Array.from({ length: squares.length / CLOCK.bits }, (_, picture) => {
    const bits = squares.subarray(picture * CLOCK.bits, (picture + 1) * CLOCK.bits);
    return bits.reduce((time, light, bit) => time + (light > 127 ? 2 ** bit : 0), 0);
  });
}

type Level = { time: number; level: number };

/** Returns the volume of each two-hundredth of a second, in decibels. */
async function levelsOf(file: string): Promise<Level[]> {
  const loudness = 'lavfi.astats.Overall.RMS_level';
  const pieces = `aresample=48000,asetnsamples=240,astats=metadata=1:reset=1,ametadata=print:key=${loudness}:file=-`;
  const printed = await run('ffmpeg', ['-v', 'fatal', '-i', file, '-vn', '-af', pieces, '-f', 'null', '-']);
  return [...printed.toString().matchAll(/pts_time:([\d.]+)\s+\S+=(\S+)/g)].map(([, time, level]) => ({
    time: Number(time) * 1000,
    level: Number(level) || Number.NEGATIVE_INFINITY,
  }));
}

/** Returns the times at which the sound comes close to its maximum. */
function beepsIn(levels: Level[]): number[] {
  const least = levels.reduce((loudest, { level }) => Math.max(loudest, level), AUDIBLE) - 12;
  return levels
    .filter(({ level }, index) => level > least && (levels[index - 1]?.level ?? level) <= least)
    .map(({ time }) => time);
}

/** Returns the shorter way from one time to another on a clock that starts again after `turn`. */
function apart(from: number, to: number, turn: number): number {
  const way = (((to - from) % turn) + turn) % turn;
  return way > turn / 2 ? way - turn : way;
}

type Recorded = {
  file: string;
  /**
   * The approximate start of the recording, and the times at which beeps left the speakers, in milliseconds since 1970.
   */
  startedAt: number;
  beeps: number[];
};

/**
 * Reads the scene's clock and beeps from a recording. `delayMs` is the time between drawing the clock and seeing it on
 * the screen.
 */
export async function readScene({ file, startedAt, beeps }: Recorded) {
  const [times, clocks, levels] = await Promise.all([pictureTimes(file), clockTimes(file), levelsOf(file)]);
  const heard = beepsIn(levels);

  /**
   * Returns what the clock showed when this part of the file was recorded. Most frames show a time that is already
   * slightly old, so this relies on the most recent ones.
   */
  function clockAt(fileMs: number, delayMs: number): number {
    const near = times.flatMap((time, index) => (Math.abs(time - fileMs) < NEAR_MS ? [{ time, index }] : []));
    const first = near[0] ?? { time: 0, index: 0 };
    const start = (clocks[first.index] ?? 0) - first.time;
    const ahead = near.map(({ time, index }) => apart(start + time, clocks[index] ?? 0, CLOCK_TURNS_AFTER_MS));
    return start + fileMs + partOf(ahead, 0.9) + delayMs;
  }

  return {
    /** Returns how much later a beep is heard than the frame from the same moment is seen, in milliseconds. */
    soundAfterPictureMs(fromMs: number, toMs: number, delayMs: number): number {
      const inPart = heard.filter((time) => time >= fromMs && time < toMs);
      if (inPart.length === 0) throw new Error(`No beep was found in ${file}.`);
      const playedAt = (time: number) => {
        const about = startedAt + time;
        return beeps.reduce(
          (nearest, beep) => (Math.abs(beep - about) < Math.abs(nearest - about) ? beep : nearest),
          0,
        );
      };
      return median(inPart.map((time) => apart(playedAt(time), clockAt(time, delayMs), CLOCK_TURNS_AFTER_MS)));
    },
    /** Returns the milliseconds between `sinceMs`, a time since 1970, and the first frame in the file. */
    firstPictureAfterMs: (sinceMs: number, delayMs: number) =>
      apart(sinceMs, (clocks[0] ?? 0) + delayMs, CLOCK_TURNS_AFTER_MS),
    /** The same for the first sound. The scene is never silent. */
    firstSoundAfterMs(sinceMs: number, delayMs: number): number {
      const first = levels.find(({ level }) => level > AUDIBLE)?.time ?? Number.POSITIVE_INFINITY;
      return first + apart(sinceMs, clockAt(0, delayMs), CLOCK_TURNS_AFTER_MS);
    },
  };
}
