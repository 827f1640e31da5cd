import { useEffect, useRef } from 'react';
import type { RecordingView } from '../../library/recording-view';
import type { WhatsAppKind } from '../../sharing/whatsapp/whatsapp-app';
import { bridge } from '../bridge';
import { Icon, showSnack } from '../kit';
import { ErrorLine, StopButton, useSending } from './sending';
import type { ShareScreenProps } from './share-dialog';
import { whatsappErrorMessage } from './share-errors';

const PREPARING = 'Preparing WhatsApp…';
const WEB = 'web.whatsapp.com';

export const isMp4Recording = ({ mime_type, export_path, export_key, video_path, video_key }: RecordingView) =>
  /mp4/i.test(mime_type) || [export_path, export_key, video_path, video_key].some((name) => /\.mp4$/i.test(name ?? ''));

/** Puts the recording on the clipboard and opens WhatsApp to paste it. Its texts are English in every language. */
export function WhatsAppPanel({ recording, onBusy, onClose }: ShareScreenProps) {
  const { sending, error, send } = useSending(onBusy, whatsappErrorMessage);
  const isMp4 = isMp4Recording(recording);
  const share = (as: WhatsAppKind) =>
    send(async () => {
      const { hint } = await bridge().whatsappShare({ recordingId: recording.id, note: '', as });
      // WhatsApp covers the window now, and its user comes back to read what to do.
      showSnack(hint, 0);
      onClose();
    });

  // There is nothing to choose for a file that goes as it is.
  const begun = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the screen opens
  useEffect(() => {
    if (isMp4 && !begun.current) void share('document');
    begun.current = true;
  }, []);

  return (
    <>
      <p className="quiet">
        {isMp4
          ? `Attached as a file at full quality. WhatsApp Desktop or WhatsApp Web (${WEB}) opens to paste.`
          : `Copies an MP4, then opens WhatsApp Desktop or WhatsApp Web (${WEB}) to paste.`}{' '}
        You can also paste it into any folder.
      </p>
      {!isMp4 && (
        <div className="stack">
          <button type="button" className="option-card" disabled={sending} onClick={() => share('document')}>
            <Icon name="paragraph" size={22} />
            <b>{sending ? PREPARING : 'Document (higher quality)'}</b>
            <span className="quiet">Attach as a file. WhatsApp will not compress it like chat video.</span>
          </button>
          <button type="button" className="option-card" disabled={sending} onClick={() => share('video')}>
            <Icon name="play" size={22} />
            <b>{sending ? PREPARING : 'Video in chat (lower quality)'}</b>
            <span className="quiet">Plays inline. Splits at 64 MB. WhatsApp may compress on send.</span>
          </button>
        </div>
      )}
      {isMp4 && sending && <p role="status">{PREPARING}</p>}
      <ErrorLine>{error}</ErrorLine>
      {sending && (
        <div className="row">
          <StopButton />
        </div>
      )}
    </>
  );
}
