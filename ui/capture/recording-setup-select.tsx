import { useRef, useState } from 'react';
import { classNames, Icon, type IconName, Menu } from '../kit';
import { useLocale } from '../locale';
import { useCloseOnOutsideClick } from '../use-close-on-outside-click';

type SetupOption = { value: string; label: string; note?: string };

type SetupSelectProps = {
  icon: IconName;
  label: string;
  value: string;
  options: readonly SetupOption[];
  onChange: (value: string) => void;
};

/** Lets the user choose one device for the next recording. */
export function SetupSelect({ icon, label, value, options, onChange }: SetupSelectProps) {
  const { t } = useLocale();
  const [open, setOpen] = useState(false);
  const area = useCloseOnOutsideClick(open, () => setOpen(false));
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
      {open && (
        <Menu role="listbox" aria-label={label}>
          {options.map((option) => (
            <button
              key={option.value}
              type="button"
              role="option"
              aria-selected={option === chosen}
              onClick={() => choose(option)}
            >
              <span className="own-direction">{option.label}</span>
              {option.note && <span className="menu-note">{option.note}</span>}
            </button>
          ))}
        </Menu>
      )}
    </div>
  );
}
