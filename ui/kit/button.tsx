import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './class-names';
import { Icon } from './icon';
import type { IconName } from './icon-paths';

const VARIANT_CLASSES = {
  primary: 'primary',
  ghost: 'ghost',
  danger: 'danger',
  record: 'record',
  link: 'link-btn',
} as const;

type ButtonVariant = keyof typeof VARIANT_CLASSES;

export type ButtonProps = ComponentProps<'button'> & {
  variant?: ButtonVariant;
  /** For a toggle that is on, or a selected tab. */
  on?: boolean;
};

export function Button({ variant = 'primary', on = false, className, type = 'button', ...rest }: ButtonProps) {
  return <button {...rest} type={type} className={classNames(VARIANT_CLASSES[variant], on && 'on', className)} />;
}

export type IconButtonProps = Omit<ComponentProps<'button'>, 'type' | 'aria-label'> & {
  /** The accessible name. Also the tooltip if there is no title. */
  label: string;
  variant?: 'ghost' | 'bare' | 'primary' | 'danger';
  on?: boolean;
  /** The path data of an icon that has no name. */
  icon?: string;
  name?: IconName;
  iconSize?: number;
  /** Shown after the icon, for example a badge or a count. */
  children?: ReactNode;
};

export function IconButton({
  label,
  title,
  variant = 'ghost',
  on = false,
  className,
  icon,
  name,
  iconSize = 18,
  children,
  ...rest
}: IconButtonProps) {
  return (
    <button
      {...rest}
      type="button"
      className={classNames('icon-btn', variant, on && 'on', className)}
      aria-label={label}
      title={title ?? label}
    >
      {(icon || name) && <Icon path={icon} name={name} size={iconSize} label={label} />}
      {children}
    </button>
  );
}
