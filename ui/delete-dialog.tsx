import { useRef, useState } from 'react';
import { useDialogKeys } from './dialog-keys';
import { errorMessageOr } from './error-text';
import { ConfirmDialog } from './kit';
import { useLocale } from './locale';

type DeleteDialogProps = {
  /** Deletes what the dialog asks about, and closes the dialog. Throws if that fails. */
  remove: () => unknown;
  /** Replaces "Delete" if something new takes the place of what is deleted. */
  confirmLabel?: string;
  /** Shown if the error has no message of its own. */
  otherwise?: string;
  onCancel: () => void;
} & (
  | { /** The name of the recording or meeting. */ name: string; question?: undefined }
  | { /** The question about a part of a recording or meeting. */ question: string; name?: undefined }
);

/** Asks before something is deleted for good. If the deletion fails, the dialog stays open and shows the reason. */
export function DeleteDialog({ name, question, remove, confirmLabel, otherwise = '', onCancel }: DeleteDialogProps) {
  const { t } = useLocale();
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const running = useRef(false);

  // A deletion can't be cancelled once it runs, so the dialog stays open until it ends.
  const cancel = () => {
    if (!running.current) onCancel();
  };
  const box = useDialogKeys(cancel);

  async function confirm() {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError('');
    try {
      await remove();
    } catch (failure) {
      setError(errorMessageOr(failure, otherwise));
    }
    running.current = false;
    setBusy(false);
  }

  return (
    <div ref={box} className="confirming" aria-busy={busy}>
      <ConfirmDialog
        title={question ?? t('deleteRecording')}
        message={name !== undefined && t('deleteRecordingBody', { name })}
        error={error}
        confirmLabel={confirmLabel ?? t('delete')}
        cancelLabel={t('cancel')}
        onConfirm={confirm}
        onCancel={cancel}
      />
    </div>
  );
}
