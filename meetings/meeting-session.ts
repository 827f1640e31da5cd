import { uptime } from 'node:os';
import { basename, join } from 'node:path';
import type { LibraryContext } from '../account/library-context';
import { isOfKind, resolveMeetingSession } from '../capture/running/find-capture';
import type { MeetingFacts, MeetingSession, SessionMap } from '../capture/running/running-capture';
import type { Asking, RunningCaptures } from '../capture/running/running-captures';
import type { Meeting } from '../library/meeting-row';
import type { LiveTranscription } from '../live/live-capture';
import type { PendingMeetingJob } from './meeting-finish-pending';
import { saveMeetingStaging } from './meeting-staging';
import type { SpeakerNames } from './speaker-name';

/** What the recorder reports about a meeting when it begins. */
export type BeginMeetingRequest = {
  title?: string;
  calendarProvider?: string;
  calendarEventId?: string;
  joinUrl?: string;
  /** The service of the call. */
  joinKind?: string;
  attendees?: string[];
  /** The user's name in the calendar event. */
  selfName?: string;
  /** Records the picture of the screen as well. */
  video?: boolean;
  /** The format in which the recorder writes. */
  mime?: string;
};

export const meetingSessions = (sessions: SessionMap): [id: string, session: MeetingSession][] =>
  [...sessions].filter((entry): entry is [string, MeetingSession] => isOfKind(entry[1], 'meeting'));

export const openMeeting = (sessions: SessionMap, id: string): MeetingSession | null =>
  resolveMeetingSession(sessions, id)?.session ?? null;

type Outside = {
  running: Pick<RunningCaptures, 'open' | 'sessions'>;
  requireUnlocked: () => void;
  awaitCaptureReady: () => Promise<{ ok: boolean; error?: string }>;
  live: Pick<LiveTranscription, 'ensureLive' | 'waitLiveReady'>;
  names: SpeakerNames;
  /** Looks for names in the window of the call. */
  startMeetUiWatch: (sessionId: string) => void;
  /** Downloads what the end of the meeting will need, in the background. */
  installTools: () => void;
};

/** Begins the recordings of meetings. The first sound never waits for anything that can take long. */
export function createMeetingSessions({ running, live, names, ...outside }: Outside) {
  /** Calls the user "You" at first, and by their name as soon as the account returns it. */
  function primeSpeakerName(session: MeetingSession) {
    if (session.localName) return;
    session.localName = 'You';
    void names.localSpeakerName().then((name) => {
      if (!session.closing) session.localName = name;
    });
  }

  return {
    async beginMeetingRecording(asking: Asking, request: BeginMeetingRequest): Promise<{ id: string }> {
      outside.requireUnlocked();
      const tools = outside.awaitCaptureReady();
      const { id, session } = await running.open<MeetingSession>('meeting', asking, async (begun) => {
        const video = request.video === true;
        const mime = (video && request.mime) || (video ? 'video/webm' : 'audio/webm');
        const media = video ? `video.${mime.includes('mp4') ? 'mp4' : 'webm'}` : 'audio.webm';
        const facts: MeetingFacts = {
          startedAt: new Date().toISOString(),
          titleHint: request.title ?? '',
          calendarProvider: request.calendarProvider || 'manual',
          calendarEventId: request.calendarEventId ?? '',
          joinUrl: request.joinUrl ?? '',
          joinKind: request.joinKind ?? '',
          attendees: (request.attendees ?? []).filter(Boolean),
          localName: request.selfName?.trim() ?? '',
        };
        await saveMeetingStaging(begun, { ...facts, video, mime, media });
        return {
          ...begun,
          ...facts,
          kind: 'meeting',
          beganAtUptime: uptime(),
          video,
          mime,
          media: join(begun.dir, media),
          screenshots: Promise.resolve(),
        };
      });
      outside.startMeetUiWatch(id);
      primeSpeakerName(session);
      // Only captions wait for the speech tools. The recording must not wait, because until now only the recorder has
      // it.
      session.speechTools = tools.then(({ ok, error }) => {
        session.speechTools = undefined;
        if (!ok) console.warn('tavlo: there are no speech tools for a meeting', error ?? '');
      });
      outside.installTools();
      return { id };
    },

    async waitLiveTranscribeReady(id: string): Promise<boolean> {
      const session = openMeeting(running.sessions, id);
      await session?.speechTools;
      if (!session || session.closing) return false;
      live.ensureLive(session, id);
      return live.waitLiveReady(session, id).catch(() => false);
    },
  };
}

/** Returns the name of the recording in the meeting's folder. */
export const mediaNameOf = ({ media, video }: MeetingSession) =>
  basename(media) || (video ? 'video.webm' : 'audio.webm');

/** Creates a session that processes a stored meeting again, in the meeting's own folder. */
export function sessionFromMeeting(
  context: LibraryContext,
  meeting: Meeting,
  media: string,
  job: PendingMeetingJob | null,
  isPrivate: boolean,
): MeetingSession {
  const { id, folder_path: folder } = meeting;
  return {
    kind: 'meeting',
    context,
    closing: true,
    listed: { id, folder, userNotes: '' },
    inLibrary: { id, folder },
    video: basename(media).startsWith('video.'),
    dir: folder,
    media,
    writes: Promise.resolve(),
    unwritten: [],
    screenshots: Promise.resolve(),
    mime: media.endsWith('.mp4') ? 'video/mp4' : 'audio/webm',
    startedAt: meeting.started_at || meeting.created_at,
    endedAt: meeting.ended_at || undefined,
    calendarProvider: meeting.calendar_provider,
    calendarEventId: meeting.calendar_event_id,
    joinUrl: meeting.join_url,
    joinKind: '',
    // The stored title doesn't come from a window. The user may have chosen it.
    titleHint: '',
    attendees: meeting.attendees,
    localName: job?.local_name ?? '',
    micSpeech: job?.mic_speech ?? [],
    userNotes: '',
    noteShots: [],
    isPrivate,
  };
}
