import { type RefObject, useEffect, useRef } from 'react';
import { repeatWhileVisible } from '../in-sight';
import { fitCanvas } from './canvas';
import { levelBarLayout } from './level-bars';

type VoiceWaveProps = {
  /** Read whenever the bars are drawn, so that new levels don't render the page again. */
  levels: RefObject<readonly number[]>;
  live: boolean;
  /**
   * The time between two drawings. During a recording, drawing at every frame of the screen would cost more than the
   * recording.
   */
  everyMs?: number;
  bars?: number;
  className?: string;
};

const FRAME_MS = 16;
/** The part of the difference to a new level that is left after one frame. */
const RISE_LEAVES = 0.55;
const FALL_LEAVES = 0.84;

/** Bars that move with the sound. */
export function VoiceWave({ levels, live, everyMs = FRAME_MS, bars = 8, className = 'voice-wave' }: VoiceWaveProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const isLive = useRef(live);
  isLive.current = live;

  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    const colour = getComputedStyle(element).color || '#2f7bff';
    let shown = Array.from({ length: bars }, () => 0);
    let size = { width: 0, height: 0 };
    // The drawing has the size of the content without the padding, which `clientWidth` includes.
    const watcher = new ResizeObserver(([entry]) => {
      if (entry) size = entry.contentRect;
    });
    watcher.observe(element);

    let drawn = '';
    const end = repeatWhileVisible(() => {
      shown = shown.map((before, i) => {
        const target = (isLive.current && levels.current[i]) || 0;
        return target + (before - target) * (target > before ? RISE_LEAVES : FALL_LEAVES) ** (everyMs / FRAME_MS);
      });
      const look = [size.width, size.height, ...shown.map((level) => Math.round(level * size.height))].join();
      if (look === drawn) return; // nothing has changed, for example in silence
      drawn = look;
      const surface = fitCanvas(element, size);
      if (!surface) return;
      const { context, width, height } = surface;
      const lowest = Math.max(2, Math.min(3, height * 0.2));
      context.fillStyle = colour;
      levelBarLayout(width, bars).forEach(({ x, width: bar }, i) => {
        const level = shown[i] ?? 0;
        const tall = lowest + level * (height - lowest);
        context.globalAlpha = 0.45 + 0.55 * level;
        context.beginPath();
        context.roundRect(x, (height - tall) / 2, bar, tall, Math.min(bar, tall) / 2);
        context.fill();
      });
    }, everyMs);
    return () => {
      end();
      watcher.disconnect();
    };
  }, [levels, bars, everyMs]);

  // biome-ignore lint/a11y/noAriaHiddenOnFocusable: a plain canvas takes no focus
  return <canvas ref={canvas} width={100} height={20} className={className} aria-hidden="true" />;
}
