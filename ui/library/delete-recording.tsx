import { useRef, useState } from 'react';
import type { RecordingView } from '../../library/recording-view';
import type { DeletedRecording } from '../../library/recordings';
import { bridge } from '../bridge';
import { useDialogKeys } from '../dialog-keys';
import { errorMessageOr } from '../error-text';
import { ConfirmDialog, showSnack } from '../kit';
import { type Translate, useLocale } from '../locale';
import { cleanRecordingTitle } from './recording-texts';

/** What became of the recording and of its links. */
function deletionText(t: Translate, name: string, { onlineRevoked, unregistered }: DeletedRecording) {
  const links = onlineRevoked > 0 ? t('onlineLinkRevoked') : unregistered > 0 ? t('olderShareLeft') : '';
  return [t('deletedFromDevice', { name }), links].filter(Boolean).join(' ');
}

type DeleteRecordingProps = { recording: RecordingView; onDeleted: () => void; onCancel: () => void };

/** Asks first, and stays open with the reason when the recording could not be deleted. */
export function DeleteRecording({ recording, onDeleted, onCancel }: DeleteRecordingProps) {
  const { t } = useLocale();
  const [error, setError] = useState('');
  const [busy, setBusy] = useState(false);
  const running = useRef(false);
  const name = cleanRecordingTitle(recording.title);

  // A deletion under way can't be called off any more, so the dialog waits for its end.
  const cancel = () => {
    if (!running.current) onCancel();
  };
  const box = useDialogKeys(cancel);

  async function remove() {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError('');
    try {
      const result = await bridge().deleteRecording(recording.id);
      showSnack(deletionText(t, name, result));
      onDeleted();
    } catch (failure) {
      setError(errorMessageOr(failure, t('couldNotRevokeRetry')));
    }
    running.current = false;
    setBusy(false);
  }

  return (
    <div ref={box} className="confirming" aria-busy={busy}>
      <ConfirmDialog
        title={t('deleteRecording')}
        message={t('deleteRecordingBody', { name })}
        error={error}
        confirmLabel={t('delete')}
        cancelLabel={t('cancel')}
        onConfirm={remove}
        onCancel={cancel}
      />
    </div>
  );
}
