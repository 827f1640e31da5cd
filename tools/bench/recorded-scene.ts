import { spawn } from 'node:child_process';
import { createXLink, reply } from '../../platform/linux/x11/x-link';

export const SCENE_SIZE = { width: 1920, height: 1080 };

/**
 * The scene has a clock in its corner. Its black and white squares are the lowest bits of the milliseconds since 1970.
 */
export const CLOCK = { bits: 20, squarePx: 24 };
export const CLOCK_TURNS_AFTER_MS = 2 ** CLOCK.bits;
/** A beep is played whenever the clock is a multiple of this. */
const BEEP_EVERY_MS = 2048;

/** A page on which something moves in every frame, and something can always be heard. */
export const SCENE = `<!doctype html><title>Scene</title>
<style>
  body { margin: 0; background: #dfe6f2; font: 28px sans-serif; overflow: hidden }
  i { position: absolute; width: 160px; height: 90px; border-radius: 12px }
  p { position: absolute; left: 40px; top: 140px; width: 1200px; line-height: 1.6 }
  canvas { position: absolute; left: 0; top: 0 }
</style>
<p>${'Somebody explains what can be seen on this screen. '.repeat(30)}</p>
<canvas width="${CLOCK.bits * CLOCK.squarePx}" height="${CLOCK.squarePx}"></canvas>
<script>
  const boxes = Array.from({ length: 12 }, (_, index) => {
    const box = document.body.appendChild(document.createElement('i'));
    box.style.background = 'hsl(' + index * 30 + ' 70% 50%)';
    return box;
  });
  const squares = document.querySelector('canvas').getContext('2d');
  const sound = new AudioContext();
  const tone = (hertz, level) => {
    const gain = new GainNode(sound, { gain: level });
    const source = new OscillatorNode(sound, { frequency: hertz });
    source.connect(gain).connect(sound.destination);
    source.start();
    return gain.gain;
  };
  tone(220, 0.01);
  const beep = tone(1000, 0);
  const clock = () => performance.timeOrigin + performance.now();
  let next = 0;
  (function draw(now) {
    boxes.forEach((box, index) => {
      const turn = now / 900 + index;
      box.style.transform = 'translate(' + (900 + 800 * Math.sin(turn)) + 'px,' + (650 + 300 * Math.cos(turn * 1.3)) + 'px)';
    });
    if (clock() > next - 500) {
      next = Math.ceil((clock() + 500) / ${BEEP_EVERY_MS}) * ${BEEP_EVERY_MS};
      const { contextTime, performanceTime } = sound.getOutputTimestamp();
      const at = contextTime + (next - performance.timeOrigin - performanceTime) / 1000;
      beep.setValueAtTime(0.7, at);
      beep.setValueAtTime(0, at + 0.2);
    }
    const time = Math.round(clock());
    for (let bit = 0; bit < ${CLOCK.bits}; bit += 1) {
      squares.fillStyle = Math.floor(time / 2 ** bit) % 2 ? '#fff' : '#000';
      squares.fillRect(bit * ${CLOCK.squarePx}, 0, ${CLOCK.squarePx}, ${CLOCK.squarePx});
    }
    requestAnimationFrame(draw);
  })(0);
</script>`;

const SAMPLES_PER_MS = 48;
const LOUD = 12_000;

/**
 * Notes when the beeps really leave the speakers, in milliseconds since 1970, because the scene plays them late on a
 * busy computer. The returned function ends this and returns the times.
 */
export function hearBeeps(environment: Record<string, string>): () => number[] {
  const format = ['--format=s16le', `--rate=${SAMPLES_PER_MS * 1000}`, '--channels=1', '--latency-msec=10'];
  const ear = spawn('parec', ['--device=@DEFAULT_MONITOR@', ...format], {
    env: { ...process.env, ...environment },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const beeps: number[] = [];
  let wasLoud = false;
  ear.stdout.on('data', (sound: Buffer) => {
    const now = Date.now();
    const lengthMs = Math.floor(sound.length / 2 / SAMPLES_PER_MS);
    for (let ms = 0; ms < lengthMs; ms += 1) {
      let loudest = 0;
      for (let sample = 0; sample < SAMPLES_PER_MS; sample += 1) {
        loudest = Math.max(loudest, Math.abs(sound.readInt16LE(2 * (ms * SAMPLES_PER_MS + sample))));
      }
      if (loudest > LOUD && !wasLoud) beeps.push(now - lengthMs + ms);
      wasLoud = loudest > LOUD;
    }
  });
  return () => {
    ear.kill();
    return beeps;
  };
}

/** Moves the pointer like somebody who shows something: across the screen, then with a rest. */
export function movePointer(display: string): () => void {
  const steps = Array.from({ length: 30 }, (_, step) => {
    const turn = (step / 30) * 2 * Math.PI;
    return ['mousemove', Math.round(960 + 600 * Math.sin(turn)), Math.round(540 + 300 * Math.cos(turn)), 'sleep', 0.02];
  });
  const round = ['xdotool', ...steps.flat(), 'sleep', 0.8].join(' ');
  const hand = spawn('sh', ['-c', `while ${round}; do :; done`], {
    env: { ...process.env, DISPLAY: display },
    stdio: 'ignore',
    detached: true,
  });
  return () => process.kill(-(hand.pid as number), 'SIGKILL');
}

const PIXELS = 2;
const LOOKS = 300;
/** A point above the countdown's numbers, but inside the ring around them. */
const COUNTDOWN = { x: SCENE_SIZE.width / 2, y: SCENE_SIZE.height / 2 - 90 };

async function openScreen(display: string) {
  const link = createXLink(display);
  const screen = await link.open();
  if (!screen) throw new Error('The display is gone.');
  const root = screen.screen[0]?.root ?? 0;
  return {
    close: link.close,
    /** Returns a row of pixels, with four bytes for each. */
    async row(x: number, y: number, width: number): Promise<Buffer> {
      const { data } = await reply<{ data: Buffer }>((answered) =>
        screen.client.GetImage(PIXELS, root, x, y, width, 1, 0xffff_ffff, answered),
      );
      return data;
    },
  };
}

/** Resolves as soon as the countdown is visible, because nothing else is as dark at this point. */
export async function countdownSeen(display: string): Promise<void> {
  const screen = await openScreen(display);
  let pixel: Buffer;
  do pixel = await screen.row(COUNTDOWN.x, COUNTDOWN.y, 1);
  while (Math.max(...pixel.subarray(0, 3)) > 100);
  screen.close();
}

/** Returns how old the clock is by the time it is visible. A browser needs some time to show what it has drawn. */
export async function clockDelayMs(display: string): Promise<number> {
  const screen = await openScreen(display);
  const delays: number[] = [];
  for (let look = 0; look < LOOKS; look += 1) {
    const pixels = await screen.row(0, CLOCK.squarePx / 2, CLOCK.bits * CLOCK.squarePx);
    const seen = Date.now() % CLOCK_TURNS_AFTER_MS;
    let shown = 0;
    for (let bit = 0; bit < CLOCK.bits; bit += 1) {
      if ((pixels[4 * (bit + 0.5) * CLOCK.squarePx] ?? 0) > 127) shown += 2 ** bit;
    }
    delays.push((seen - shown + CLOCK_TURNS_AFTER_MS) % CLOCK_TURNS_AFTER_MS);
  }
  screen.close();
  // Each frame stays on the screen until the next one, so only the shortest delays are useful.
  return delays.sort((a, b) => a - b)[Math.floor(LOOKS / 10)] ?? 0;
}
