import { peaksSource } from '../../library/media/media-url';
import { fitCanvas } from './canvas';

const PEAKS = 96;

type WaveformBar = { x: number; width: number; half: number; radius: number; played: boolean; opacity: number };

/** Returns the bars of a waveform, or a still ripple while there are no peaks. */
export function waveformBars(
  { width, height }: { width: number; height: number },
  peaks: readonly number[] | null | undefined,
  loading: boolean,
  fraction: number,
): WaveformBar[] {
  const count = peaks?.length || Math.max(12, Math.floor(width / 5));
  const slot = width / count;
  return Array.from({ length: count }, (_, i) => {
    const played = (i + 1) / count <= Math.min(1, Math.max(0, fraction));
    if (!peaks?.length) {
      const bar = Math.max(1, Math.min(3, 0.5 * slot));
      const opacity = loading ? 0.35 : played ? 0.7 : 0.25;
      const half = 2 + ((7 * i) % 5) * 0.8;
      return { x: slot * i + (slot - bar) / 2, width: bar, half, radius: bar / 2, played, opacity };
    }
    const peak = peaks[i] ?? 0;
    const bar = Math.max(1, Math.min(0.62 * slot, 4));
    const half = 2 + peak * (0.46 * height - 2);
    const opacity = played ? 0.55 + 0.45 * peak : 0.22 + 0.35 * peak;
    return { x: slot * i + (slot - bar) / 2, width: bar, half, radius: Math.min(bar / 2, half), played, opacity };
  });
}

/** `fraction` is how much of the sound has been played. */
export function drawWaveform(
  canvas: HTMLCanvasElement,
  peaks: readonly number[] | null | undefined,
  loading: boolean,
  fraction: number,
) {
  const surface = fitCanvas(canvas);
  if (!surface) return;
  const { context, height } = surface;
  const style = getComputedStyle(canvas);
  const playedColour = style.getPropertyValue('--primary').trim() || '#2f7bff';
  const colour = style.color || '#8a9bb0';
  for (const { x, width, half, radius, played, opacity } of waveformBars(surface, peaks, loading, fraction)) {
    context.globalAlpha = opacity;
    context.fillStyle = played ? playedColour : colour;
    context.beginPath();
    context.roundRect(x, height / 2 - half, width, 2 * half, radius);
    context.fill();
  }
}

/**
 * Loads how loud each part of a recording is, between 0 and 1. Returns null if that is unknown or the request was
 * aborted.
 */
export async function loadWaveformPeaks(url: string, signal?: AbortSignal): Promise<number[] | null> {
  const source = peaksSource(url, PEAKS);
  if (!source) return null;
  try {
    const answer = await fetch(source, { signal });
    return answer.ok ? await answer.json() : null;
  } catch {
    return null;
  }
}
