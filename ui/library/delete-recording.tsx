import type { RecordingView } from '../../library/recording-view';
import type { DeletedRecording } from '../../library/recordings';
import { bridge } from '../bridge';
import { DeleteDialog } from '../delete-dialog';
import { showSnack } from '../kit';
import { type Translate, useLocale } from '../locale';
import { deleteWithText } from '../unsaved';
import { cleanRecordingTitle, titleWithTime } from './recording-texts';

/** Says what happened to the recording and its online links. */
function deletionText(t: Translate, name: string, { onlineRevoked, unregistered }: DeletedRecording) {
  const links = onlineRevoked > 0 ? t('onlineLinkRevoked') : unregistered > 0 ? t('olderShareLeft') : '';
  return [t('deletedFromDevice', { name }), links].filter(Boolean).join(' ');
}

type DeleteRecordingProps = { recording: RecordingView; onDeleted: () => void; onCancel: () => void };

export function DeleteRecording({ recording, onDeleted, onCancel }: DeleteRecordingProps) {
  const { t, locale } = useLocale();
  const name = cleanRecordingTitle(recording.title);
  const remove = async () => {
    const result = await deleteWithText(recording.id, bridge().deleteRecording);
    showSnack(deletionText(t, name, result));
    onDeleted();
  };
  return (
    <DeleteDialog
      name={titleWithTime(recording, locale)}
      remove={remove}
      otherwise={t('couldNotRevokeRetry')}
      onCancel={onCancel}
    />
  );
}
