import type { TitleMeta } from '../ai/title-policy';
import { stringOrEmpty } from '../core/unchecked-values';
import type { Meeting } from '../library/meeting-row';
import { readMeetingMeta } from '../library/sidecar';

/** Returns where the title of a meeting comes from, which decides whether a better one may replace it. */
export function titleMetaOf({ folder_path, calendar_event_id, attendees }: Meeting): TitleMeta {
  const { autoTitle, titleEdited } = readMeetingMeta(folder_path) ?? {};
  return {
    autoTitle: stringOrEmpty(autoTitle),
    titleEdited: titleEdited === true,
    attendees,
    fromCalendar: calendar_event_id !== '',
  };
}
