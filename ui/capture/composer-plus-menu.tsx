import { useState } from 'react';
import { IconButton, Menu } from '../kit';
import { useCloseOnOutsideClick } from '../use-close-on-outside-click';

type ComposerPlusMenuProps = { disabled?: boolean; label: string; onAttach: () => void };

/** The "+" button beside the field for a new note, with a menu. */
export function ComposerPlusMenu({ disabled = false, label, onAttach }: ComposerPlusMenuProps) {
  const [open, setOpen] = useState(false);
  const area = useCloseOnOutsideClick(open, () => setOpen(false));
  return (
    <div ref={area} className="anchor">
      <IconButton
        name="plus"
        label={label}
        disabled={disabled}
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <Menu className="upwards from-start" role="menu" aria-label={label}>
          <button
            type="button"
            role="menuitem"
            disabled={disabled}
            onClick={() => {
              setOpen(false);
              onAttach();
            }}
          >
            {label}
          </button>
        </Menu>
      )}
    </div>
  );
}
