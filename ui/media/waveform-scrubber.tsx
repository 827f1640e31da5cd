import { type KeyboardEvent, type PointerEvent, useEffect, useRef } from 'react';
import { classNames } from '../kit';
import { formatPlayerTime } from './player-time';
import { drawWaveform } from './waveform';

type WaveformScrubberProps = {
  peaks: readonly number[] | null;
  loading?: boolean;
  /** Times are in seconds. */
  duration: number;
  current: number;
  disabled?: boolean;
  label: string;
  className?: string;
  onScrubStart?: () => void;
  onScrub: (time: number) => void;
  onScrubEnd?: (time: number) => void;
};

/** Shows the sound of a recording as bars. The user can drag across them or step through them with the arrow keys. */
export function WaveformScrubber(props: WaveformScrubberProps) {
  const { peaks, loading = false, duration, current, disabled = false, label, className } = props;
  const { onScrubStart, onScrub, onScrubEnd } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  const dragging = useRef(false);
  const draw = useRef(() => {});

  draw.current = () => {
    if (canvas.current) drawWaveform(canvas.current, peaks, loading, duration > 0 ? current / duration : 0);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is drawn depends on exactly these
  useEffect(() => draw.current(), [peaks, loading, duration, current]);
  useEffect(() => {
    const watcher = new ResizeObserver(() => draw.current());
    if (canvas.current) watcher.observe(canvas.current);
    return () => watcher.disconnect();
  }, []);

  const timeAt = ({ clientX }: PointerEvent) => {
    const { left = 0, width = 0 } = canvas.current?.getBoundingClientRect() ?? {};
    if (duration <= 0 || width <= 0) return 0;
    return Math.min(1, Math.max(0, (clientX - left) / width)) * duration;
  };
  const press = (event: PointerEvent<HTMLCanvasElement>) => {
    if (disabled) return;
    event.preventDefault();
    // The browser would do this by itself if the default weren't prevented.
    event.currentTarget.focus({ preventScroll: true });
    dragging.current = true;
    event.currentTarget.setPointerCapture(event.pointerId);
    onScrubStart?.();
    onScrub(timeAt(event));
  };
  const move = (event: PointerEvent) => {
    if (dragging.current && !disabled) onScrub(timeAt(event));
  };
  const release = (event: PointerEvent<HTMLCanvasElement>) => {
    if (!dragging.current) return;
    dragging.current = false;
    onScrubEnd?.(timeAt(event));
    if (event.currentTarget.hasPointerCapture(event.pointerId)) {
      event.currentTarget.releasePointerCapture(event.pointerId);
    }
  };
  const step = (event: KeyboardEvent) => {
    const direction = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
    if (!direction || disabled || duration <= 0) return;
    event.preventDefault();
    onScrub(Math.min(duration, Math.max(0, current + direction * Math.max(1, duration / 40))));
  };

  return (
    <canvas
      ref={canvas}
      className={classNames('waveform', className)}
      role="slider"
      tabIndex={disabled ? -1 : 0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={duration}
      aria-valuenow={current}
      aria-valuetext={formatPlayerTime(current)}
      aria-busy={loading}
      aria-disabled={disabled}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={step}
    />
  );
}
