import { LOW_BATTERY_FRACTION } from '../../resources/local-models.json';

/** What a large download should wait for. Null where the system can't tell. */
export type DownloadConditions = { isWifi?: boolean | null; batteryFraction?: number | null };

export type DownloadRefusal = 'wifi' | 'battery';

export function downloadRefusal(
  { isWifi = true, batteryFraction = null }: DownloadConditions,
  { wifiOnly }: { wifiOnly: boolean },
): DownloadRefusal | null {
  if (wifiOnly && isWifi === false) return 'wifi';
  return batteryFraction !== null && batteryFraction < LOW_BATTERY_FRACTION ? 'battery' : null;
}
