import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { classNames, Icon, type IconName } from '../kit';
import { useLocale } from '../locale';
import { useClosing } from '../use-closing';

export type SetupOption = { value: string; label: string; note?: string };

export type SetupSelectProps = {
  icon: IconName;
  label: string;
  value: string;
  options: readonly SetupOption[];
  onChange: (value: string) => void;
};

/** One device of the next recording: what it is, which one, and the others to choose from. */
export function SetupSelect({ icon, label, value, options, onChange }: SetupSelectProps) {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  const area = useClosing(open, () => setOpen(false));
  const trigger = useRef<HTMLButtonElement>(null);
  const chosen = options.find((option) => option.value === value) ?? options[0];

  const choose = (option: SetupOption) => {
    onChange(option.value);
    setOpen(false);
    trigger.current?.focus();
  };
  return (
    <div ref={area} className="setup-select">
      <button
        ref={trigger}
        type="button"
        aria-haspopup="listbox"
        aria-expanded={open}
        className={classNames(!chosen?.value && 'is-off')}
        title={chosen?.label}
        onClick={() => setOpen(!open)}
      >
        <Icon name={icon} size={20} />
        <small>{label}</small>
        <b className="own-direction">{chosen?.label ?? t('off')}</b>
        <Icon name="chevron" />
      </button>
      {open && <OptionList label={label} options={options} chosen={chosen} onChoose={choose} />}
    </div>
  );
}

type OptionListProps = Pick<SetupSelectProps, 'label' | 'options'> & {
  chosen?: SetupOption;
  onChoose: (option: SetupOption) => void;
};

function OptionList({ label, options, chosen, onChoose }: OptionListProps) {
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => list.current?.querySelector<HTMLElement>('[aria-selected="true"]')?.focus(), []);

  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const items = [...(list.current?.querySelectorAll('button') ?? [])];
    items.at((items.indexOf(document.activeElement as HTMLButtonElement) + step) % items.length)?.focus();
  };
  return (
    <div ref={list} className="menu" role="listbox" aria-label={label} tabIndex={-1} onKeyDown={move}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="option"
          aria-selected={option === chosen}
          onClick={() => onChoose(option)}
        >
          <span className="own-direction">{option.label}</span>
          {option.note && <span className="menu-note">{option.note}</span>}
        </button>
      ))}
    </div>
  );
}
