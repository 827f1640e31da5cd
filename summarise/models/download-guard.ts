import { LOW_BATTERY_FRACTION } from '../../resources/local-models.json';

/** What decides whether a large download should wait. Any connection that isn't metered counts as Wi-Fi. */
export type DownloadConditions = { isWifi?: boolean; batteryFraction?: number | null };

export type DownloadRefusal = 'wifi' | 'battery';

export function downloadRefusal(
  { isWifi = true, batteryFraction = null }: DownloadConditions,
  { wifiOnly }: { wifiOnly: boolean },
): DownloadRefusal | null {
  if (wifiOnly && !isWifi) return 'wifi';
  return batteryFraction !== null && batteryFraction < LOW_BATTERY_FRACTION ? 'battery' : null;
}
