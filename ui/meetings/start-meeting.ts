import type { CalendarEvent } from '../../meetings/calendar-event';
import { bridge } from '../bridge';
import { autoRecordMode } from './meetings-data';

/** Records a meeting from the first screen, with the names and the link of its calendar event where there is one. */
export const startMeetingRecording = (event: CalendarEvent | null, withVideo: boolean) =>
  bridge().openRecorder({
    systemAudio: true,
    mic: true,
    webcam: false,
    meeting: true,
    meetingVideo: withVideo,
    ...(event && {
      title: event.title,
      calendarProvider: event.provider,
      calendarEventId: event.id,
      joinUrl: event.joinUrl,
      joinKind: event.joinKind,
      attendees: event.attendees,
      selfName: event.selfName,
    }),
  });

/** A meeting that no calendar knows of. */
export async function startMeetingNow() {
  return startMeetingRecording(null, autoRecordMode(await bridge().getSettings()) === 'video');
}
