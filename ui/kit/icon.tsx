import { classNames } from './class-names';
import { DIRECTED_ICONS, ICON_PATHS, type IconName } from './icon-paths';

export type IconProps = {
  name?: IconName;
  /** The path data of an icon that has no name, on a grid of 24 by 24. */
  path?: string;
  size?: number;
  label?: string;
  className?: string;
};

export function Icon({ name, path, size = 18, label = '', className }: IconProps) {
  const directed = !path && name && DIRECTED_ICONS.has(name);
  return (
    <svg
      className={classNames('icon', directed && 'directed', className)}
      viewBox="0 0 24 24"
      width={size}
      height={size}
      fill="currentColor"
      aria-hidden="true"
      focusable="false"
    >
      <title>{label}</title>
      <path d={path ?? (name && ICON_PATHS[name]) ?? ''} />
    </svg>
  );
}
