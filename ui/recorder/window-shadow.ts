import type { Rectangle } from '../../platform';

type Take = (frame: VideoFrame, takenAt: number) => void;

/**
 * Rounds to an even number. The colours of a frame may be stored for two by two pixels, and a cut must not split those.
 */
const even = (round: (value: number) => number, value: number) => 2 * round(Math.round(value) / 2);

const sizeOf = ({ codedWidth, codedHeight }: VideoFrame) => `${codedWidth}×${codedHeight}`;

function cut(frame: VideoFrame, { x, y, width, height }: Rectangle): VideoFrame {
  const left = even(Math.ceil, x * frame.codedWidth);
  const top = even(Math.ceil, y * frame.codedHeight);
  const right = even(Math.floor, (x + width) * frame.codedWidth);
  const bottom = even(Math.floor, (y + height) * frame.codedHeight);
  const rest = new VideoFrame(frame, { visibleRect: { x: left, y: top, width: right - left, height: bottom - top } });
  frame.close();
  return rest;
}

/**
 * Removes the shadow of a window, which is black in its frames, and passes them on. `find` returns where the window is
 * in its frame.
 */
export function withoutShadow(find: () => Promise<Rectangle | null>, take: Take): Take {
  let content: Rectangle | null = null;
  let sizeWhenFound = '';
  let isLooking = false;
  let next: { frame: VideoFrame; takenAt: number } | null = null;

  async function handOn() {
    isLooking = true;
    // A window that fills the screen loses its shadow, and its frames change their size. This frame may be the last one
    // for a long time, so it has to be right.
    while (next && sizeOf(next.frame) !== sizeWhenFound) {
      sizeWhenFound = sizeOf(next.frame);
      content = await find().catch(() => content);
    }
    isLooking = false;
    if (next) take(content ? cut(next.frame, content) : next.frame, next.takenAt);
    next = null;
  }

  return (frame, takenAt) => {
    next?.frame.close();
    next = { frame, takenAt };
    if (!isLooking) void handOn();
  };
}
