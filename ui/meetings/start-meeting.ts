import type { CalendarEvent } from '../../meetings/calendar-event';
import { bridge } from '../bridge';
import { autoRecordMode } from './meetings-data';

const NO_SCREEN = 'No screen is available. Allow Screen Recording, quit Tavlo, and reopen the app.';

/** Records a meeting from the first screen, with the names and the link of its calendar event where there is one. */
export async function startMeetingRecording(event: CalendarEvent | null, withVideo: boolean) {
  const { sources, screenMessage } = await bridge().getSources();
  const screen = sources.find(({ kind }) => kind === 'screen');
  if (!screen) throw new Error(screenMessage || NO_SCREEN);
  return bridge().openRecorder({
    sourceId: screen.id,
    sourceName: screen.name,
    displayId: screen.displayId,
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
}

/** A meeting that no calendar knows of. */
export async function startMeetingNow() {
  return startMeetingRecording(null, autoRecordMode(await bridge().getSettings()) === 'video');
}
