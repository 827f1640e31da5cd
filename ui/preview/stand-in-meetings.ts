import type { ListedMeeting, MeetingView } from '../../library/meeting-view';
import type { CalendarEvent } from '../../meetings/calendar-event';
import type { Participant } from '../../meetings/participants';
import { SAMPLES, samplePicture } from './samples';
import type { standInBridge } from './stand-in-bridge';

const HOUR_MS = 3_600_000;
const PEOPLE = ['Tomasz Zieliński', 'Jonas Weber', 'Omar Aziz', 'Dana Levin'];

const TRANSCRIPT = `[0:04] Amira Haddad: Good morning. Let us go through the release first.

[0:11] Tomasz Zieliński: The build is ready but for one chart. I will send the new colours by Friday.

[0:24] Amira Haddad: Good. Then we ship on Monday. Who tells the printers?

[0:31] Speaker 3: I can do that. Omar has their number.

[0:38] Tomasz Zieliński: One thing is open: do we need a second test print?`;

const SUMMARY = `The release is ready but for one chart, and goes out on Monday.

## Decisions

- The release goes out on Monday

## Action items

- Tomasz Zieliński: Send the new colours (due 2026-03-13)
- Omar Aziz: Tell the printers
`;

const NOTES = `## Your notes during the call

<!-- note:2026-03-12T09:20:00.000Z -->
Ask about the **second test print**.
`;

/**
 * Returns a sample meeting. The first one is being processed, the second one has failed, and the others are complete.
 */
function sampleMeeting(i: number, now: number): MeetingView {
  const start = now - (i + 1) * 5 * HOUR_MS;
  const at = (ms: number) => new Date(ms).toISOString();
  return {
    id: `meeting-${i}`,
    title: SAMPLES[i % SAMPLES.length]?.title ?? '',
    created_at: at(start),
    started_at: at(start),
    ended_at: at(start + 1_930_000),
    duration_ms: 1_930_000,
    calendar_provider: 'manual',
    calendar_event_id: i === 3 ? 'past' : '',
    join_url: '',
    folder_path: `/library/Meetings/${i}`,
    mime_type: i % 7 === 5 ? 'murri/meeting-notes' : 'murri/meeting',
    keep_audio: true,
    keep_transcript: true,
    keep_notes: true,
    keep_summary: true,
    transcript: TRANSCRIPT,
    transcript_original: i % 2 ? '' : TRANSCRIPT.toLowerCase(),
    transcript_draft: false,
    is_private: false,
    notes: NOTES,
    summary: SUMMARY,
    has_transcript: true,
    has_notes: true,
    has_summary: i % 3 !== 0,
    attendees: PEOPLE.slice(0, i % 4),
    screenshots: [],
    tags: i % 2 ? ['Release'] : [],
    suggested_tags: ['Printing', 'Release'],
    processing_status: i === 0 ? 'processing' : i === 1 ? 'failed' : 'ready',
    processing_error: i === 1 ? 'The speech model could not be loaded.' : undefined,
    processing_recovery: i === 1 ? ['retry', 'settings-models'] : undefined,
  };
}

function sampleEvents(now: number): CalendarEvent[] {
  const event = (id: string, title: string, hours: number, more: Partial<CalendarEvent> = {}): CalendarEvent => ({
    id,
    provider: 'google',
    title,
    start: new Date(now + hours * HOUR_MS).toISOString(),
    end: new Date(now + (hours + 0.75) * HOUR_MS).toISOString(),
    joinUrl: 'https://meet.google.com/abc-defg-hij',
    joinKind: 'meet',
    location: '',
    attendees: PEOPLE.slice(0, 3),
    ...more,
  });
  return [
    event('now', 'Weekly with the map team', -0.2, { location: 'Room 3 · https://meet.google.com/abc-defg-hij' }),
    event('later', 'Interview, second round', 2),
    event('tomorrow', 'Contract with the printers', 26, { joinKind: '', joinUrl: '', attendees: [] }),
    event('past', 'Design review', -20),
  ];
}

/** Adds a calendar, and meetings that can be read and changed, to the simulated main process. */
export function holdMeetings({ answers }: ReturnType<typeof standInBridge>, count: number) {
  const now = Date.now();
  let meetings = Array.from({ length: count }, (_, i) => sampleMeeting(i, now));
  let people: Participant[] = [
    { name: 'Amira Haddad', status: 'owner', source: 'workspace' },
    { name: 'Tomasz Zieliński', status: 'confirmed', source: 'calendar' },
    { name: 'Omar Aziz', status: 'possibly', source: 'meeting' },
    { name: 'Speaker 3', status: 'unknown', source: 'transcript' },
  ];
  const find = (id: string) => meetings.find((meeting) => meeting.id === id) ?? null;
  const change = (id: string, patch: Partial<MeetingView>) => {
    meetings = meetings.map((meeting) => (meeting.id === id ? { ...meeting, ...patch } : meeting));
    return find(id);
  };
  Object.assign(answers, {
    calendarStatus: {
      google: { connected: true, email: 'amira@northwind.example', clientIdSet: true },
      outlook: { connected: false, email: '', clientIdSet: true },
    },
    listUpcomingMeetings: { events: sampleEvents(now), failure: '' },
    listMeetings: (): ListedMeeting[] => meetings,
    getMeeting: find,
    updateMeeting: change,
    saveMeetingKeep: find,
    deleteMeeting: (id: string) => {
      meetings = meetings.filter((meeting) => meeting.id !== id);
      return true;
    },
    listShareLinks: [],
    meetingMediaUrl: {
      media: { url: 'murri://media/?path=%2Flibrary%2Fsound.webm', kind: 'audio' },
      shots: [0, 1, 2].map((i) => ({ url: samplePicture(SAMPLES[i]?.colours ?? []), name: `${i}.png` })),
      poster: null,
    },
    meetingParticipants: () => people,
    meetingParticipantMembers: [{ name: 'Dana', email: 'dana.levin@northwind.example' }],
    meetingParticipantDecide: (_: string, __: string, name: string, decision: string) => {
      people = people.filter((person) => person.name !== name);
      if (decision === 'confirm') people = [...people, { name, status: 'confirmed', source: 'user' }];
      return people;
    },
    workspaceMembers: [],
    slackStatus: null,
    slackContacts: [],
  });
}
