import type { PointerSample, RecorderConfig } from '../../capture/recorder/recorder-messages';

/**
 * Makes the recorded picture follow the pointer: it zooms in while the pointer moves fast, and shows a circle at each
 * click.
 */

const POSITIONS_KEPT_MS = 520;
const SHORTEST_STRETCH_S = 0.08;
/** In points per second. Below `SLOWEST` there is no zoom, and at `UP_TO_FULL` above that it is complete. */
const SLOWEST = 40;
const UP_TO_FULL = 1600;
const MOST_ZOOM = 0.55;
const LONGEST_STEP_MS = 48;
const FIRST_STEP_MS = 16;
const CENTRE_MS = 700;
const CLICK_MS = 1000;

/** How quickly a new speed of the pointer counts, and how long the picture takes to follow. */
const SPEEDS = {
  slow: { smoothing: 0.025, zoomTimeConstant: 1600 },
  normal: { smoothing: 0.05, zoomTimeConstant: 920 },
  fast: { smoothing: 0.12, zoomTimeConstant: 280 },
};

export type ZoomFrame = {
  scale: number;
  /** The point that doesn't move when the picture is zoomed, as fractions of the frame. */
  x: number;
  y: number;
  clicks: { u: number; v: number; fade: number }[];
};

export const NO_ZOOM: ZoomFrame = { scale: 1, x: 0.5, y: 0.5, clicks: [] };

export type ZoomFollower = ReturnType<typeof createZoomFollower>;

type ZoomOptions = { zoom: boolean; bounce: boolean; zoomSpeed: RecorderConfig['mouseZoomSpeed'] };

export function createZoomFollower({ zoom, bounce, zoomSpeed }: ZoomOptions, clock = () => performance.now()) {
  const { smoothing, zoomTimeConstant } = SPEEDS[zoomSpeed] ?? SPEEDS.normal;
  const target = { scale: 1, x: 0.5, y: 0.5 };
  const current = { ...target };
  let lastFrame: number | null = null;
  let speed = 0;
  let positions: Pick<PointerSample, 't' | 'x' | 'y'>[] = [];
  let clicks: { u: number; v: number; at: number }[] = [];

  function currentSpeed(): number {
    const [oldest, newest] = [positions[0], positions.at(-1)];
    if (!oldest || !newest || positions.length < 2) return 0;
    const seconds = Math.max(SHORTEST_STRETCH_S, (newest.t - oldest.t) / 1000);
    return Math.hypot(newest.x - oldest.x, newest.y - oldest.y) / seconds;
  }

  return {
    push({ u, v, x, y, click, t }: PointerSample) {
      const isInside = u >= 0 && u <= 1 && v >= 0 && v <= 1;
      if (isInside) {
        Object.assign(target, { x: u, y: v });
        positions.push({ t, x, y });
      }
      positions = positions.filter((position) => position.t >= t - POSITIONS_KEPT_MS);
      if (zoom) {
        speed += ((isInside ? currentSpeed() : 0) - speed) * smoothing;
        const part = Math.min(1, Math.max(0, (speed - SLOWEST) / UP_TO_FULL));
        target.scale = 1 + part ** 2 * (3 - 2 * part) * MOST_ZOOM;
      }
      if (bounce && click && isInside) clicks.push({ u, v, at: clock() });
    },

    frame(now: number): ZoomFrame {
      // After a stall the picture goes on from where it was, instead of jumping.
      const step = lastFrame === null ? FIRST_STEP_MS : Math.min(LONGEST_STEP_MS, now - lastFrame);
      lastFrame = now;
      const follow = (timeConstant: number) => 1 - Math.exp(-step / timeConstant);
      current.scale += (target.scale - current.scale) * follow(zoomTimeConstant);
      current.x += (target.x - current.x) * follow(CENTRE_MS);
      current.y += (target.y - current.y) * follow(CENTRE_MS);
      clicks = clicks.filter(({ at }) => now - at < CLICK_MS);
      return {
        ...current,
        clicks: clicks.map(({ u, v, at }) => {
          const half = (now - at) / (CLICK_MS / 2);
          return { u, v, fade: Math.min(1, Math.max(0, half < 1 ? half : 2 - half)) };
        }),
      };
    },
  };
}

const DEFAULT_GREEN = [157, 244, 28];

export function hexToRgba(colour: string, opacity: number): string {
  const digits = colour.replace(/^#/, '');
  const six = digits.length === 3 ? [...digits].map((digit) => digit + digit).join('') : digits;
  const parts = /^[\da-f]{6}$/i.test(six)
    ? [0, 2, 4].map((at) => Number.parseInt(six.slice(at, at + 2), 16))
    : DEFAULT_GREEN;
  return `rgba(${[...parts, opacity].join(', ')})`;
}
