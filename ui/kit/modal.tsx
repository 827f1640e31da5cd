import { type ComponentProps, type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { pointerPlace, SAME_SPOT_PX } from '../double-clicks';
import { Button } from './button';
import { classNames } from './class-names';

export type ModalProps = ComponentProps<'div'> & { onClose: () => void };

/** A dialog over the whole window. A click outside the box closes it. The caller has to handle Escape and the focus. */
export function Modal({ onClose, className, children, ...rest }: ModalProps) {
  // If the user selects text in the box and releases the mouse outside, the browser reports a click on the backdrop.
  // That must not close the dialog.
  const pressedInside = useRef(false);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a convenience for the pointer beside the dialog's own buttons
    // biome-ignore lint/a11y/useKeyWithClickEvents: as above
    <div
      className="modal-back"
      onPointerDown={() => {
        pressedInside.current = false;
      }}
      onClick={() => {
        if (!pressedInside.current) onClose();
        pressedInside.current = false;
      }}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: only keeps clicks from the backdrop */}
      <div
        role="dialog"
        aria-modal="true"
        {...rest}
        className={classNames('modal', className)}
        onPointerDown={(event) => {
          event.stopPropagation();
          pressedInside.current = true;
        }}
        onClick={(event) => {
          event.stopPropagation();
          pressedInside.current = false;
        }}
      >
        {children}
      </div>
    </div>
  );
}

export type ConfirmDialogProps = {
  title?: string;
  message?: ReactNode;
  error?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  onConfirm: () => void;
  onCancel: () => void;
};

/**
 * Moves a dialog that opens with this button under the mouse, so that its text is there instead. Otherwise, people who
 * click on one spot again, for example on a bin, would confirm a question that they haven't read.
 */
export function useAwayFromPointer() {
  const button = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    const pointer = pointerPlace();
    const dialog = button.current?.closest<HTMLElement>('.modal');
    if (!pointer || !button.current || !dialog) return;
    dialog.style.translate = '';
    const { left, right, top, bottom } = button.current.getBoundingClientRect();
    const isUnder =
      pointer.x > left - SAME_SPOT_PX &&
      pointer.x < right + SAME_SPOT_PX &&
      pointer.y > top - SAME_SPOT_PX &&
      pointer.y < bottom + SAME_SPOT_PX;
    if (!isUnder) return;
    const down = pointer.y - top + 2 * SAME_SPOT_PX;
    const up = bottom - pointer.y + 2 * SAME_SPOT_PX;
    const hasRoomBelow = dialog.getBoundingClientRect().bottom + down < window.innerHeight;
    dialog.style.translate = `0 ${hasRoomBelow ? down : -up}px`;
  }, []);
  return button;
}

/** Asks before something happens. The caller closes the dialog, or leaves it open with an error if the action fails. */
export function ConfirmDialog({
  title = 'Are you sure?',
  message,
  error,
  confirmLabel = 'OK',
  cancelLabel = 'Cancel',
  onConfirm,
  onCancel,
}: ConfirmDialogProps) {
  const titleId = useId();
  const messageId = useId();
  const confirming = useAwayFromPointer();
  return (
    <Modal onClose={onCancel} aria-labelledby={titleId} aria-describedby={message ? messageId : undefined}>
      <h2 id={titleId}>{title}</h2>
      {message && (
        <p id={messageId} className="quiet">
          {message}
        </p>
      )}
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
      <div className="row">
        <Button ref={confirming} onClick={onConfirm}>
          {confirmLabel}
        </Button>
        {/* This button has the focus, so that an accidental Enter confirms nothing. */}
        <Button variant="ghost" autoFocus onClick={onCancel}>
          {cancelLabel}
        </Button>
      </div>
    </Modal>
  );
}
