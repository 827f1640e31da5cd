import type { Rectangle } from '../../platform';

type Take = (frame: VideoFrame, takenAt: number) => void;

/** The colours of a picture can be coarser than its brightness, so it is cut between two pixels of them. */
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
 * Takes the shadow off the pictures of a window, where it is black, and hands them on. `find` tells where the window lies in
 * its picture.
 */
export function withoutShadow(find: () => Promise<Rectangle | null>, take: Take): Take {
  let content: Rectangle | null = null;
  let sizeWhenFound = '';
  let isLooking = false;
  let next: { frame: VideoFrame; takenAt: number } | null = null;

  async function handOn() {
    isLooking = true;
    // A window that fills the screen has no shadow any more, and a picture of another size. It may be the last one for long.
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
