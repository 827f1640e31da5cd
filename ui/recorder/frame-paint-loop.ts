/** Decides when the frames of a recording are painted. */

/** How early a frame may come and still be painted, as a fraction of the time between two frames. */
const SLACK = 0.5;
/**
 * After this long without a new frame, the last one is painted again and again: a hidden page may not be told of new
 * ones.
 */
const SILENCE_MS = 250;
const ENOUGH_PAINTS = 48;

export type PaintStats = {
  /** When the last paint began. */
  last: number;
  busy: boolean;
  paints: number;
  skipped: number;
  /** Paints that took longer than a frame lasts. */
  slow: number;
  maxPaintMs: number;
  warned: boolean;
};

type FramePaintLoopOptions = {
  /** Calls back with every new picture until it is unsubscribed. */
  onPicture: (shown: () => void) => () => void;
  fps: number;
  /** Only used in the warning about slow paints. */
  width: number;
  height: number;
  paint: () => void | Promise<void>;
  now?: () => number;
};

/** Paints whenever the display delivers a frame, at most `fps` times a second and never twice at once. */
export function createFramePaintLoop({
  onPicture,
  fps,
  width,
  height,
  paint,
  now = () => performance.now(),
}: FramePaintLoopOptions) {
  const interval = 1000 / Math.max(1, fps);
  const stats: PaintStats = {
    last: Number.NEGATIVE_INFINITY,
    busy: false,
    paints: 0,
    skipped: 0,
    slow: 0,
    maxPaintMs: 0,
    warned: false,
  };
  // When the next frame is due. These times form a fixed grid, so a late frame doesn't delay the next one.
  let due: number | null = null;
  /** Whether a frame arrived while the previous one was being painted. It comes next, unless it is too early. */
  let isOneWaiting = false;
  let isStopped = false;
  let silenceTimer: ReturnType<typeof setTimeout> | undefined;
  let ticker: ReturnType<typeof setInterval> | undefined;

  function stop() {
    isStopped = true;
    clearTimeout(silenceTimer);
    clearInterval(ticker);
    unsubscribe();
  }

  async function tick() {
    if (isStopped) return;
    const start = now();
    if (stats.busy) {
      isOneWaiting = true;
      return;
    }
    if (due !== null && start < due - SLACK * interval) {
      stats.skipped += 1;
      return;
    }
    isOneWaiting = false;
    due = Math.max((due ?? start) + interval, start);
    stats.last = start;
    stats.busy = true;
    try {
      await paint();
    } catch (error) {
      console.warn('tavlo: a frame could not be painted', error);
    }
    stats.busy = false;
    count(now() - start);
    listenForSilence();
    if (isOneWaiting) void tick();
  }

  function count(paintMs: number) {
    stats.paints += 1;
    stats.maxPaintMs = Math.max(stats.maxPaintMs, paintMs);
    if (paintMs > interval) stats.slow += 1;
    if (stats.warned || stats.paints < ENOUGH_PAINTS || stats.slow <= stats.paints / 4) return;
    stats.warned = true;
    console.warn(
      `[tavlo] capture paint missed its budget at ${width}x${height}@${fps}fps max ${Math.round(stats.maxPaintMs)}ms ${stats.slow}/${stats.paints} frames slow`,
    );
  }

  function listenForSilence() {
    clearTimeout(silenceTimer);
    clearInterval(ticker);
    if (isStopped) return;
    silenceTimer = setTimeout(() => {
      ticker = setInterval(tick, Math.round(interval));
    }, SILENCE_MS);
  }

  const unsubscribe = onPicture(() => void tick());
  listenForSilence();

  return { stop, stats: (): PaintStats => ({ ...stats }) };
}
