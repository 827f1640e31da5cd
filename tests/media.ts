import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, extname } from 'node:path';

const CODECS: Record<string, string[]> = {
  '.webm': ['-c:v', 'libvpx', '-c:a', 'libopus', '-b:a', '24k', '-f', 'webm'],
  '.mp4': ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-f', 'mp4'],
  '.mov': ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p', '-c:a', 'aac', '-f', 'mov'],
  '.m4a': ['-vn', '-c:a', 'aac', '-f', 'ipod'],
  '.mp3': ['-vn', '-c:a', 'libmp3lame', '-f', 'mp3'],
  '.wav': ['-vn', '-ac', '1', '-ar', '16000', '-f', 'wav'],
};

export type SpokenLine = { text: string; voice?: 'slt' | 'rms' | 'awb' | 'kal16'; pauseSeconds?: number };

type Media = {
  seconds?: number;
  /** Width and height, like `64x48`. */
  size?: string;
  /** A plain colour instead of the moving test picture. */
  colour?: string;
  picture?: boolean;
  sound?: boolean;
  /** Spoken by synthetic voices instead of the tone, one line after the other. The test model understands them. */
  spoken?: SpokenLine[];
  /** Writes WebM like a media recorder, without the duration in its header. */
  streamed?: boolean;
  /** Further FFmpeg parameters for the output. */
  also?: string[];
};

function speech(lines: SpokenLine[]): string {
  const voices = lines.map(
    ({ text, voice = 'slt', pauseSeconds = 0.4 }, index) =>
      `flite=text='${text.replaceAll("'", '’')}':voice=${voice},aresample=16000,apad=pad_dur=${pauseSeconds}[line${index}]`,
  );
  return `${voices.join(';')};${lines.map((_, index) => `[line${index}]`).join('')}concat=n=${lines.length}:v=0:a=1`;
}

/** Creates a short recording from FFmpeg's test sources, in the format of the file extension. Returns its path. */
export function makeMedia(path: string, media: Media = {}): string {
  const { seconds = 1, size = '64x48', colour, picture = true, sound = true, streamed = false, also = [] } = media;
  const tone = media.spoken ? speech(media.spoken) : `sine=frequency=440:duration=${seconds}`;
  const scene = colour ? `color=${colour}:size=${size}` : `testsrc=size=${size}`;
  const sources = [
    ...(picture ? ['-f', 'lavfi', '-i', `${scene}:rate=10:duration=${seconds}`] : []),
    ...(sound ? ['-f', 'lavfi', '-i', tone] : []),
  ];
  const output = [...(CODECS[extname(path).toLowerCase()] ?? []), ...also, streamed ? 'pipe:1' : path];
  mkdirSync(dirname(path), { recursive: true });
  const written = execFileSync('ffmpeg', ['-v', 'error', '-y', ...sources, ...output], { maxBuffer: 64 * 1024 * 1024 });
  if (streamed) writeFileSync(path, written);
  return path;
}

/** For `also`: leaves out the sound between two times in seconds, as if nothing had been recorded. */
export const soundWithout = (from: number, to: number) => `aselect='not(between(t,${from},${to}))'`;

/** Returns the colours of one pixel over the course of the video. A new entry is added whenever the colour changes. */
export function coloursAt(file: string, [x, y]: readonly [number, number]): string[] {
  const values = ['-vf', `crop=2:2:${x}:${y},format=rgb24`, '-fps_mode', 'passthrough', '-f', 'rawvideo', '-'];
  const pixels = execFileSync('ffmpeg', ['-v', 'fatal', '-i', file, ...values], { maxBuffer: 1e8 });
  const colours: string[] = [];
  for (let at = 0; at < pixels.length; at += 12) {
    const colour = [...pixels.subarray(at, at + 3)].map((part) => (part > 127 ? 'f' : '0')).join('');
    if (colour !== colours.at(-1)) colours.push(colour);
  }
  return colours;
}

/** Returns the mean volume in decibels: about -3 for a tone at full volume, and -91 for silence. */
export function loudness(file: string, ...range: string[]): number {
  return volumeOf(file, 'volumedetect', range);
}

/** Returns the mean volume of a single tone. */
export const loudnessOfTone = (file: string, hertz: number, ...range: string[]): number =>
  volumeOf(file, `bandpass=f=${hertz}:width_type=h:w=40,volumedetect`, range);

/** Whether a tone is interrupted for more than a tenth of a second. */
export function hasHoles(file: string, hertz: number): boolean {
  const filter = `bandpass=f=${hertz}:width_type=h:w=40,silencedetect=noise=-35dB:duration=0.1`;
  const { stderr } = spawnSync('ffmpeg', ['-i', file, '-af', filter, '-f', 'null', '-'], { encoding: 'utf8' });
  return stderr.includes('silence_start');
}

function volumeOf(file: string, filter: string, range: string[]): number {
  const values = [...range, '-i', file, '-af', filter, '-f', 'null', '-'];
  const { stderr } = spawnSync('ffmpeg', values, { encoding: 'utf8' });
  return Number(/mean_volume: (-?[\d.]+)/.exec(stderr)?.[1]);
}
