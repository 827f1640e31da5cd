import type { RecorderOptions } from '../../capture/recorder/recorder-messages';
import { useDialogKeys } from '../dialog-keys';
import { ConfirmDialog } from '../kit';
import { useLocale } from '../locale';

export type StillRecordingQuestion = {
  running: RecorderOptions;
  /** The title of the meeting that the user wants to join. */
  next: string;
  /** Receives whether the running recording may end for it. */
  answer: (mayEnd: boolean) => void;
};

/** Asks the user before they join a call that would end up in the recording of something else. */
export function StillRecording(props: StillRecordingQuestion & { onAnswered: () => void }) {
  const { running, next, answer, onAnswered } = props;
  const { t } = useLocale();
  const close = (mayEnd: boolean) => {
    onAnswered();
    answer(mayEnd);
  };
  const box = useDialogKeys(() => close(false));
  const meeting = running.title ? t('stillRecorded', { name: running.title }) : t('meetingStillRecorded');
  return (
    <div ref={box}>
      <ConfirmDialog
        title={running.meeting ? meeting : t('screenStillRecorded')}
        message={t('endItAndRecord', { name: next })}
        confirmLabel={t('endAndRecord')}
        cancelLabel={t('cancel')}
        onConfirm={() => close(true)}
        onCancel={() => close(false)}
      />
    </div>
  );
}
