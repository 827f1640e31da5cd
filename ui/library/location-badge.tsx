import type { RecordingView } from '../../library/recording-view';
import { formatDate } from '../format';
import { classNames } from '../kit';
import { type Language, useLocale } from '../locale';
import { translateEnglish } from '../translate-english';

type Located = Pick<RecordingView, 'location_label' | 'online_until'>;

/** Shows where a recording is stored, or until when it is online. */
export function LocationBadge({ recording }: { recording: Located }) {
  const place = placeText(recording, useLocale());
  return place ? <span className={classNames('badge', recording.online_until && 'online')}>{place}</span> : null;
}

/** The label's day is that in UTC. In an American evening, that is already the next one. */
export const placeText = ({ location_label: label, online_until: until }: Located, { t, locale }: Language) =>
  until ? t('onlineUntilDay', { date: formatDate(until, 'date', locale) }) : translateEnglish(label, t);
