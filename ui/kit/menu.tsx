import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { classNames } from './class-names';

export type MenuProps = {
  role: 'menu' | 'listbox';
  'aria-label': string;
  className?: string;
  children: ReactNode;
};

/** The options of a menu that has just been opened. It focuses the current one, and arrow keys go round in a circle. */
export function Menu({ className, children, ...attributes }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  useEffect(() => {
    menu.current?.querySelector<HTMLElement>('[aria-checked="true"], [aria-selected="true"]')?.focus();
  }, []);

  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const items = [...(menu.current?.querySelectorAll('button') ?? [])];
    items.at((items.indexOf(document.activeElement as HTMLButtonElement) + step) % items.length)?.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its role is among the attributes
    <div {...attributes} ref={menu} className={classNames('menu', className)} tabIndex={-1} onKeyDown={move}>
      {children}
    </div>
  );
}
