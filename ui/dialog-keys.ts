import { useEffect, useRef, useState } from 'react';

const FOCUSABLE =
  'a[href], button:not([disabled]), input:not([disabled]), textarea:not([disabled]), select:not([disabled]), [tabindex]:not([tabindex="-1"])';

/** The open dialogs. Only the topmost one handles keys. */
const dialogs: unknown[] = [];

/**
 * Keeps the keyboard focus inside an open dialog, closes it on Escape, and restores the focus afterwards.
 *
 * `step` is for dialogs with several steps. The control that led to the next one is often gone, and the focus with it.
 * The dialog then gets the focus itself, so that screen readers read its new title.
 */
export function useDialogKeys(onClose: () => void, step?: unknown) {
  const box = useRef<HTMLDivElement>(null);
  const close = useRef(onClose);
  close.current = onClose;
  // Read before the first render, which may move the focus to a control of the dialog.
  const [before] = useState(() => document.activeElement as HTMLElement | null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each step
  useEffect(() => {
    if (dialogs.at(-1) === box && !box.current?.contains(document.activeElement)) box.current?.focus();
  }, [step]);
  useEffect(() => {
    const focusable = () => [...(box.current?.querySelectorAll<HTMLElement>(FOCUSABLE) ?? [])];
    if (!box.current?.contains(document.activeElement)) focusable()[0]?.focus();
    dialogs.push(box);
    const press = (event: KeyboardEvent) => {
      if (dialogs.at(-1) !== box) return;
      // If a menu is open inside the dialog, its own listener handles Escape and closes only the menu.
      if (event.key === 'Escape' && !box.current?.querySelector('[aria-haspopup][aria-expanded="true"]')) {
        event.preventDefault();
        event.stopPropagation();
        close.current();
      }
      if (event.key !== 'Tab') return;
      const stops = focusable();
      const [edge, next] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
      const outside = document.activeElement === box.current || !box.current?.contains(document.activeElement);
      if (!next || (document.activeElement !== edge && !outside)) return;
      event.preventDefault();
      next.focus();
    };
    window.addEventListener('keydown', press, true);
    return () => {
      window.removeEventListener('keydown', press, true);
      dialogs.splice(dialogs.indexOf(box), 1);
      // A dialog that opens next already has the focus.
      if (document.activeElement === document.body) before?.focus({ preventScroll: true });
    };
  }, [before]);
  return box;
}
