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
  /** A toggle that is on, a selected tab. */
  on?: boolean;
};

export function Button({ variant = 'primary', on = false, className, type = 'button', ...rest }: ButtonProps) {
  return <button {...rest} type={type} className={classNames(VARIANT_CLASSES[variant], on && 'on', className)} />;
}

export type IconButtonProps = Omit<ComponentProps<'button'>, 'type' | 'aria-label'> & {
  /** The accessible name, and the tooltip as long as there is no title. */
  label: string;
  variant?: 'ghost' | 'bare' | 'primary' | 'danger';
  on?: boolean;
  /** Path data, in place of a named icon. */
  icon?: string;
  name?: IconName;
  iconSize?: number;
  /** Drawn after the icon: a badge, a count. */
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
