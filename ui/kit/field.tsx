import type { ReactNode } from 'react';
import { useLocale } from '../locale';
import { classNames } from './class-names';

export type FieldProps = { label: ReactNode; className?: string; children: ReactNode };

/** A control with its caption. A click on the caption focuses the control. */
export function Field({ label, className, children }: FieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control comes as the children
    <label className={classNames('field', className)}>
      <span>{label}</span>
      {children}
    </label>
  );
}

/** The word "On" or "Off" after the label of a toggle button. `on` is null until the state is known. */
export function ToggleState({ on }: { on: boolean | null }) {
  const { t } = useLocale();
  return <span className={`toggle-state ${on ? 'is-on' : 'is-off'}`}>{on === null ? '…' : t(on ? 'on' : 'off')}</span>;
}
