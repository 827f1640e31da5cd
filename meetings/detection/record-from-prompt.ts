import type { OpenRecorder } from '../../capture/recorder/recorder-open';
import { DEFAULT_WAIT_MS } from '../../capture/recorder/recorder-open';
import { listDesktopSources, listingTimeoutMessage } from '../../capture/sources/capture-sources';
import type { Settings } from '../../core/settings-values';
import { promiseWithTimeout, withTimeout } from '../../core/time-limit';
import type { UserError } from '../../core/user-error';
import type { Notifications, Platform } from '../../platform';
import { mergeNames } from '../../speech/person-names';
import { peopleInWindowTitle } from '../attendee-names';
import type { Calendars } from '../calendars/calendars';
import type { MeetingSignal } from './meeting-signals';

/** The meeting is under way: its first words matter more than everybody's name. */
const PEOPLE_LIMIT_MS = 3_000;
/** The user records or signs out by themselves, and knows why nothing opens. */
const NO_NEWS = ['RECORDER_BUSY', 'SIGN_IN_REQUIRED'];

type Outside = {
  platform: Pick<Platform, 'name' | 'capture'>;
  settings: () => Pick<Settings, 'meetingAutoRecord'>;
  openRecorder: OpenRecorder;
  googleEventPeople: Calendars['googleEventPeople'];
  notifications: Pick<Notifications, 'show'>;
  iconPath: string;
};

/** Opens the recorder for a meeting that was found, with what is known of it. */
export function createRecordFromPrompt(outside: Outside) {
  const { platform, settings, openRecorder, googleEventPeople, notifications, iconPath } = outside;

  async function firstScreen() {
    const listing = listDesktopSources(platform.capture.sources, platform.name, { types: ['screen'] });
    const [screen] = await promiseWithTimeout(listing, DEFAULT_WAIT_MS, listingTimeoutMessage(platform.name));
    return screen;
  }

  async function open(signal: MeetingSignal) {
    const isOfGoogle = signal.calendarProvider === 'google';
    const [screen, people] = await Promise.all([
      firstScreen(),
      isOfGoogle ? withTimeout(googleEventPeople(signal.calendarEventId), PEOPLE_LIMIT_MS) : undefined,
    ]);
    if (!screen) return false;
    await openRecorder({
      sourceId: screen.id,
      sourceName: screen.title,
      displayId: screen.displayId,
      systemAudio: true,
      mic: true,
      webcam: false,
      meeting: true,
      meetingVideo: settings().meetingAutoRecord === 'video',
      title: signal.title,
      calendarProvider: signal.calendarProvider || 'manual',
      calendarEventId: signal.calendarEventId,
      joinUrl: signal.joinUrl,
      joinKind: signal.joinKind || signal.app,
      attendees: mergeNames(signal.attendees, peopleInWindowTitle(signal.title), people?.attendees ?? []),
      selfName: people?.selfName || signal.selfName || '',
    });
    return true;
  }

  return async function recordFromPrompt(signal: MeetingSignal): Promise<boolean> {
    try {
      return await open(signal);
    } catch (error) {
      console.error('tavlo: recording from a meeting prompt', error);
      const { code, message } = error as UserError;
      // Whoever has pressed "Start recording" talks on and believes that it is recorded.
      if (code && !NO_NEWS.includes(code)) notifications.show({ title: 'Tavlo', body: message, iconPath });
      return false;
    }
  };
}
