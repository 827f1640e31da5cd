import { useEffect, useRef } from 'react';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { showSnack } from '../kit';
import { useLocale } from '../locale';
import { ErrorLine, StopButton, useSending } from './sending';
import type { ShareScreenProps } from './share-dialog';
import { isShareCancelled } from './share-errors';

/** Saves the video or sound as a file for the user. There is nothing to choose, so it begins at once. */
export function SaveFile({ recording, onBusy, onClose }: ShareScreenProps) {
  const { t } = useLocale();
  const { sending, error, send } = useSending(onBusy, (failure) => errorMessageOr(failure, t('couldNotSaveFile')));
  const begun = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    if (begun.current) return;
    begun.current = true;
    void send(async () => {
      try {
        showSnack(t('savedFile', { name: await bridge().saveFile(recording.id) }));
      } catch (failure) {
        // After a cancellation there is nothing left to do here either, so the dialog closes.
        if (!isShareCancelled(failure)) throw failure;
      }
      onClose();
    });
  }, []);
  return (
    <>
      {sending && <p className="quiet">{t('preparingFile')}</p>}
      <ErrorLine>{error}</ErrorLine>
      {sending && (
        <div className="row">
          <progress aria-label={t('saveFile')} />
          <StopButton recordingId={recording.id} />
        </div>
      )}
    </>
  );
}
