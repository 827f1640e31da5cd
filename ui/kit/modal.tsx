import { type ComponentProps, type ReactNode, useId, useRef } from 'react';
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
        <Button onClick={onConfirm}>{confirmLabel}</Button>
        {/* This button has the focus, so that an accidental Enter confirms nothing. */}
        <Button variant="ghost" autoFocus onClick={onCancel}>
          {cancelLabel}
        </Button>
      </div>
    </Modal>
  );
}
