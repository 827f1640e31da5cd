import { BrandMark } from '../kit';
import { useLocale } from '../locale';
import type { ScreenProps } from '../shell/screens';
import { useCloseOnOutsideClick } from '../use-close-on-outside-click';
import { MeetingAskPanel } from './ask-panel';
import { conversation } from './conversation';

/** The mascot. On the pages about meetings, a click on it opens a panel for questions about them. */
export function AskLauncher({ onClick, pressed, label, meetingId = '', onOpenMeeting }: ScreenProps['ask']) {
  const { t } = useLocale();
  const area = useCloseOnOutsideClick(pressed, () => onClick?.());
  const close = () => {
    conversation.end();
    onClick?.();
  };
  return (
    <div className="ask-launcher" ref={area}>
      {onClick ? (
        <button type="button" aria-pressed={pressed} aria-label={label} onClick={onClick}>
          <BrandMark size="watermark" />
        </button>
      ) : (
        <BrandMark size="watermark" />
      )}
      {onClick && pressed && (
        <div className="ask-popover">
          <button type="button" className="icon-btn bare small ask-close" aria-label={t('close')} onClick={close}>
            ×
          </button>
          <MeetingAskPanel meetingId={meetingId} onOpenMeeting={onOpenMeeting} />
        </div>
      )}
    </div>
  );
}
