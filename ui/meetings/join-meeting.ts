import type { RecorderOptions } from '../../capture/recorder/recorder-messages';
import type { CalendarEvent } from '../../meetings/calendar-event';
import { bridge } from '../bridge';
import { isJoinableLink } from './meeting-links';
import { startMeetingRecording } from './start-meeting';

const isRecordingOf = ({ calendarEventId, calendarProvider }: RecorderOptions, event: CalendarEvent) =>
  calendarEventId === event.id && calendarProvider === event.provider;

/**
 * Opens the call of an event and records it. If something else is being recorded, the call would end up in that
 * recording. So the user has to end that first, or doesn't join.
 */
export async function joinMeeting(
  event: CalendarEvent,
  withVideo: boolean,
  mayEnd: (running: RecorderOptions) => Promise<boolean>,
): Promise<void> {
  const murri = bridge();
  const openCall = async () => {
    if (event.joinUrl && isJoinableLink(event.joinKind, event.joinUrl)) await murri.openMeetingJoin(event.joinUrl);
  };
  const running = await murri.capturedNow();
  if (running && isRecordingOf(running, event)) return openCall();
  if (running && !(await mayEnd(running))) return;
  // The previous recording stops at once, but saving it can take longer than joining the call.
  await Promise.all([murri.endCapture().then(() => startMeetingRecording(event, withVideo)), openCall()]);
}
