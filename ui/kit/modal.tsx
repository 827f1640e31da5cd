import { type ComponentProps, type ReactNode, useId, useRef } from 'react';
import { Button } from './button';
import { classNames } from './class-names';

export type ModalProps = ComponentProps<'div'> & { onClose: () => void };

/** A dialog over the whole window. A click beside the box closes it; what else it needs (Escape, focus) it adds. */
export function Modal({ onClose, className, children, ...rest }: ModalProps) {
  // Text selected in the box and let go outside it ends as a click on the backdrop, which must not close the dialog.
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

/** Asks before something happens. The caller removes it, or leaves it open with an error when the action fails. */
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
  return (
    <Modal onClose={onCancel} aria-labelledby={titleId}>
      <h2 id={titleId}>{title}</h2>
      {message && <p className="quiet">{message}</p>}
      {error && (
        <p className="error" role="alert">
          {error}
        </p>
      )}
      <div className="row">
        <Button onClick={onConfirm}>{confirmLabel}</Button>
        {/* One Enter too many must not do what is asked about. */}
        <Button variant="ghost" autoFocus onClick={onCancel}>
          {cancelLabel}
        </Button>
      </div>
    </Modal>
  );
}
