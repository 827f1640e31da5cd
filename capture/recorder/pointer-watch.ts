import type { Capture, Displays, Point, Rectangle } from '../../platform';
import { isWindowId } from '../sources/capture-sources';
import { type PointerState, pointerPollMs, shouldEmitPointer } from './machine-limits';
import type { PointerSample } from './recorder-messages';

const WINDOW_BOUNDS_KEPT_MS = 100;

type Outside = {
  displays: Pick<Displays, 'all' | 'nearestTo' | 'pointer' | 'pointerDown'>;
  capture: Pick<Capture, 'windowBounds'>;
  /** What is being recorded, and on which display. */
  selected: () => { sourceId: string; displayId: string };
  /** Sends a sample to the recorder's window. */
  send: (sample: PointerSample) => void;
  pollMs?: number;
  now?: () => number;
};

export type PointerWatch = ReturnType<typeof createPointerWatch>;

/** Follows the pointer during a capture, for the zoom and the click circles of the recorded picture. */
export function createPointerWatch({
  displays,
  capture,
  selected,
  send,
  pollMs = pointerPollMs(),
  now = Date.now,
}: Outside) {
  let timer: NodeJS.Timeout | undefined;
  let last: (PointerState & { at: number }) | null = null;
  let window: { id: string; at: number; bounds: Rectangle | null } | null = null;

  function windowBounds(id: string): Rectangle | null {
    if (window?.id !== id || now() - window.at > WINDOW_BOUNDS_KEPT_MS) {
      window = { id, at: now(), bounds: capture.windowBounds(id) };
    }
    const { bounds } = window;
    return bounds && bounds.width > 1 && bounds.height > 1 ? bounds : null;
  }

  function displayBounds(displayId: string, pointer: Point): Rectangle {
    return (displays.all().find(({ id }) => id === displayId) ?? displays.nearestTo(pointer)).bounds;
  }

  /** Converts a pointer position to fractions of the recorded window or display. */
  function capturePoint({ x, y }: Point): Pick<PointerSample, 'u' | 'v' | 'x' | 'y'> {
    const { sourceId, displayId } = selected();
    const area = (isWindowId(sourceId) && windowBounds(sourceId)) || displayBounds(displayId, { x, y });
    return { u: (x - area.x) / area.width, v: (y - area.y) / area.height, x, y };
  }

  function look() {
    const { x, y } = displays.pointer();
    const next = { x, y, down: displays.pointerDown() };
    const at = now();
    if (!shouldEmitPointer(last, next, at)) return;
    const click = next.down && !last?.down;
    last = { ...next, at };
    send({ ...capturePoint(next), click, t: at });
  }

  function stopPointerWatch() {
    clearInterval(timer);
    timer = undefined;
    last = null;
    window = null;
  }

  return {
    capturePoint,
    startPointerWatch() {
      stopPointerWatch();
      timer = setInterval(look, pollMs);
    },
    stopPointerWatch,
  };
}
