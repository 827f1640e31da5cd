import { type CaptureProfile, captureProfile, isLowEndDevice } from '../../capture/quality-presets';
import type { RecordingQuality } from '../../core/settings-values';

export const isLowEndHere = () =>
  isLowEndDevice({
    cores: navigator.hardwareConcurrency,
    memoryGb: (navigator as { deviceMemory?: number }).deviceMemory,
  });

/** Returns how this computer can record in the given quality. */
export const profileHere = (quality: RecordingQuality | undefined): CaptureProfile =>
  captureProfile(quality, isLowEndHere());
