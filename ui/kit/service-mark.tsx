import slackFace from '../../resources/icons/add-to-slack.svg';
import chatgpt from '../../resources/icons/services/chatgpt.svg';
import claude from '../../resources/icons/services/claude.svg';
import cursor from '../../resources/icons/services/cursor.svg';
import gemini from '../../resources/icons/services/gemini.svg';
import google from '../../resources/icons/services/google.svg';
import grok from '../../resources/icons/services/grok.svg';
import microsoft from '../../resources/icons/services/microsoft.svg';
import slack from '../../resources/icons/services/slack.svg';
import teams from '../../resources/icons/services/teams.svg';
import whatsapp from '../../resources/icons/services/whatsapp.svg';
import { useLocale } from '../locale';
import { classNames } from './class-names';

/** Neutral pictures for external services. They are part of the program, so no service learns who opens a screen. */
const MARKS = { slack, teams, whatsapp, google, microsoft, openai: chatgpt, chatgpt, claude, grok, gemini, cursor };

export type Service = keyof typeof MARKS;

/** A small decorative picture for the name of a service. */
export function ServiceMark({
  service,
  size = 18,
  className,
}: {
  service: Service;
  size?: number;
  className?: string;
}) {
  return (
    <img
      className={classNames('service-mark', className)}
      src={MARKS[service]}
      width={size}
      height={size}
      alt=""
      aria-hidden="true"
      draggable={false}
    />
  );
}

export type SlackAddButtonProps = { busy?: boolean; disabled?: boolean; className?: string; onClick: () => void };

export function SlackAddButton({ busy = false, disabled = false, className, onClick }: SlackAddButtonProps) {
  const { t } = useLocale();
  return (
    <button
      type="button"
      className={classNames('slack-add', className)}
      aria-label={t(busy ? 'waitingSlack' : 'addToSlack')}
      aria-busy={busy}
      disabled={busy || disabled}
      onClick={onClick}
    >
      <img src={slackFace} width={139} height={40} alt="" draggable={false} />
    </button>
  );
}
