import { useEffect, useRef } from 'react';

/**
 * Closes a menu or panel when the user presses the mouse outside its area, or presses Escape. Escape also moves the
 * focus back to the button that opened it.
 */
export function useCloseOnOutsideClick<Area extends HTMLElement = HTMLDivElement>(open: boolean, close: () => void) {
  const area = useRef<Area>(null);
  const latest = useRef(close);
  latest.current = close;
  useEffect(() => {
    if (!open) return;
    const press = ({ target }: MouseEvent) => {
      if (!area.current?.contains(target as Node)) latest.current();
    };
    const key = ({ key }: KeyboardEvent) => {
      if (key !== 'Escape') return;
      const opener = area.current?.querySelector<HTMLElement>('[aria-expanded="true"], [aria-pressed="true"]');
      if (area.current?.contains(document.activeElement)) opener?.focus();
      latest.current();
    };
    document.addEventListener('mousedown', press);
    document.addEventListener('keydown', key);
    return () => {
      document.removeEventListener('mousedown', press);
      document.removeEventListener('keydown', key);
    };
  }, [open]);
  return area;
}
