import { classNames } from '../kit';

/** Where a recording can be seen: on this device, or until when online. */
export function LocationBadge({ label }: { label: string }) {
  if (!label) return null;
  return <span className={classNames('badge', label.startsWith('Online') && 'online')}>{label}</span>;
}
