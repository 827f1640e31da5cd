import type { AriaRole, CSSProperties, ReactNode } from 'react';
import { classNames } from './class-names';

export type Choice<Value> = {
  value: Value;
  label: ReactNode;
  className?: string;
  style?: CSSProperties;
  'aria-label'?: string;
};

export type ChoiceRowProps<Value> = {
  /** Undefined until the value is known. */
  value: Value | undefined;
  options: readonly Choice<Value>[];
  onChange: (value: Value) => void;
  className?: string;
  style?: CSSProperties;
  role?: AriaRole;
  'aria-label'?: string;
  /** `tab` for tab bars. */
  optionRole?: AriaRole;
  /** Shown before the options, for example a caption. */
  leading?: ReactNode;
  /** Puts the options into an element of their own, which then has the role and the name. */
  group?: boolean;
  /** Shown after the options. */
  children?: ReactNode;
};

/** A row of options, one of which can be selected. It reports every click, but only the caller changes the value. */
export function ChoiceRow<Value extends string | number | boolean | null>({
  value,
  options,
  onChange,
  className,
  style,
  role,
  'aria-label': name,
  optionRole,
  leading,
  group = false,
  children,
}: ChoiceRowProps<Value>) {
  const naming = role ? { role, 'aria-label': name } : {};
  const buttons = options.map((option) => {
    const chosen = option.value === value;
    return (
      <button
        key={String(option.value)}
        type="button"
        className={classNames(option.className, chosen && 'on') || undefined}
        style={option.style}
        aria-label={option['aria-label']}
        {...optionState(chosen, role, optionRole)}
        onClick={() => onChange(option.value)}
      >
        {option.label}
      </button>
    );
  });
  return (
    <div className={classNames('choice-row', className)} style={style} {...(group ? {} : naming)}>
      {leading}
      {group ? (
        <div className="choice-group" {...naming}>
          {buttons}
        </div>
      ) : (
        buttons
      )}
      {children}
    </div>
  );
}

/** A colour as an option, for a row with the class `swatches`. */
export const swatch = (colour: string): Choice<string> => ({
  value: colour,
  label: '',
  className: 'swatch',
  style: { ['--swatch' as string]: colour },
  'aria-label': colour,
});

function optionState(chosen: boolean, rowRole?: AriaRole, optionRole?: AriaRole) {
  if (optionRole === 'tab') return { role: 'tab', 'aria-selected': chosen };
  if (rowRole === 'radiogroup' || !optionRole) return { 'aria-pressed': chosen };
  return { role: optionRole };
}
