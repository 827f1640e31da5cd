import type { RecordingQuality } from '../core/settings-values';
import type { Size } from '../platform';

/** Size, frame rate and bit rates of a recording. The recorders, the settings page and the editor's export use them. */

export type CaptureProfile = {
  maxWidth: number;
  fps: number;
  videoBitsPerSecond: number;
  audioBitsPerSecond: number;
};

export const QUALITY_PRESETS: Record<RecordingQuality, CaptureProfile & { label: string; note: string }> = {
  compact: {
    label: 'Compact',
    note: 'About 9 MB per minute',
    maxWidth: 1280,
    fps: 24,
    videoBitsPerSecond: 1_200_000,
    audioBitsPerSecond: 96_000,
  },
  balanced: {
    label: 'Balanced',
    note: 'About 20 MB per minute',
    maxWidth: 1920,
    fps: 30,
    videoBitsPerSecond: 2_800_000,
    audioBitsPerSecond: 128_000,
  },
  sharp: {
    label: 'Sharp',
    note: 'About 45 MB per minute',
    maxWidth: 1920,
    fps: 30,
    videoBitsPerSecond: 6_000_000,
    audioBitsPerSecond: 160_000,
  },
};

/** What the browser tells a page about the computer. Some browsers withhold part of it. */
type DeviceFacts = { cores?: number; memoryGb?: number };

const LOW_END_CORES = 4;
const LOW_END_MEMORY_GB = 4;
const LOW_END_FPS = 15;

export function isLowEndDevice({ cores, memoryGb = 0 }: DeviceFacts): boolean {
  return (cores || 8) <= LOW_END_CORES || (memoryGb > 0 && memoryGb <= LOW_END_MEMORY_GB);
}

export function captureProfile(quality: RecordingQuality | undefined, isLowEnd: boolean): CaptureProfile {
  const { maxWidth, fps, videoBitsPerSecond, audioBitsPerSecond } = QUALITY_PRESETS[quality ?? 'compact'];
  if (!isLowEnd) return { maxWidth, fps, videoBitsPerSecond, audioBitsPerSecond };
  const { compact } = QUALITY_PRESETS;
  return {
    maxWidth: Math.min(maxWidth, compact.maxWidth),
    fps: Math.min(fps, LOW_END_FPS),
    videoBitsPerSecond: Math.min(videoBitsPerSecond, compact.videoBitsPerSecond),
    audioBitsPerSecond: Math.min(audioBitsPerSecond, compact.audioBitsPerSecond),
  };
}

/**
 * Returns the frame size for a source: never larger than the source, and even on both sides, because H.264 requires
 * that.
 */
export function fitCaptureSize(width: number, height: number, maxWidth: number): Size {
  const scale = Math.min(1, maxWidth / width);
  const even = (length: number) => Math.max(2, 2 * Math.floor(Math.round(length * scale) / 2));
  return { width: even(width), height: even(height) };
}
