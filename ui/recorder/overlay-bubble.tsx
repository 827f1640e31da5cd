import { type PointerEvent, useRef } from 'react';
import { webcamBubbleRect } from '../../capture/drawing/annotations';
import type { Point, Size } from '../../platform';

/** Tells the overlay when something on it is dragged. */
export type OverlayDrag = {
  page: Size;
  /**
   * Called with each movement, and how far the pointer is from where it was pressed. Returns whether the user is
   * dragging, and not only clicking with an unsteady hand.
   */
  moved(right: number, down: number): boolean;
  end(): void;
};

type OverlayBubbleProps = {
  /** The camera's last picture. */
  frame: string;
  place: { x: number; y: number; size: number };
  drag: OverlayDrag;
  /** The new top-left corner, as fractions of the page. */
  onMove: (place: Point) => void;
};

/** Shows the user's camera on the recorded display. When the user drags it, it moves in the recording as well. */
export function OverlayBubble({ frame, place, drag, onMove }: OverlayBubbleProps) {
  const start = useRef<(Point & { pointer: Point }) | null>(null);

  const begin = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    start.current = { x: place.x, y: place.y, pointer: { x: event.screenX, y: event.screenY } };
  };
  const move = ({ screenX, screenY }: PointerEvent) => {
    if (!start.current) return;
    const { x, y, pointer } = start.current;
    if (!drag.moved(screenX - pointer.x, screenY - pointer.y)) return;
    const { width, height } = drag.page;
    const wanted = { x: (x + screenX - pointer.x) / width, y: (y + screenY - pointer.y) / height };
    const kept = webcamBubbleRect(width, height, wanted);
    onMove({ x: kept.x / width, y: kept.y / height });
  };
  const end = () => {
    if (!start.current) return;
    start.current = null;
    drag.end();
  };

  const { x, y, size } = place;
  return (
    <div
      className="webcam-bubble"
      style={{ left: x, top: y, width: size, height: size }}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
    >
      <img src={frame} alt="" draggable={false} />
    </div>
  );
}
