import type { RecorderOptions } from '../capture/recorder/recorder-messages';
import { message, request, subscription } from '../core/operation';
import type { ListedMeeting, MeetingView } from '../library/meeting-view';
import type { AttachedFile, AttachmentTarget } from './attach-file';
import type { CalendarEvents, CalendarStatus } from './calendar-event';
import type { FinishMeetingRequest } from './finish-request';
import type { EventNotesRequest, KeepChoices, MeetingPatch } from './meeting-edits';
import type { MeetingMedia } from './meeting-media';
import type { BeginMeetingRequest } from './meeting-session';
import type { SummaryHint } from './meeting-summaries';
import type { Participant, ParticipantDecision, RenamedParticipant, SuggestedMember } from './participants';

export const meetingsOperations = {
  /** Whether the window leads a new user through the first steps. */
  showsFirstSteps: message<[shown: boolean]>('shows-first-steps'),
  attachChatFile: request<[target?: AttachmentTarget], AttachedFile | null>('attach-chat-file'),
  beginMeetingRecording: request<[meeting: BeginMeetingRequest], { id: string }>('begin-meeting-recording'),
  calendarConnect: request<[provider: string], { provider: string; email: string }>('calendar-connect'),
  calendarDisconnect: request<[provider: string], boolean>('calendar-disconnect'),
  calendarStatus: request<[], CalendarStatus>('calendar-status'),
  createMeetingNotes: request<[event: EventNotesRequest], MeetingView>('create-meeting-notes'),
  /** False when there is no such meeting. */
  deleteMeeting: request<[id: string], boolean>('delete-meeting'),
  /** Resolves when everything is safe in the meeting's folder. Null if there is no meeting with this id. */
  finishMeetingRecording: request<[meeting: FinishMeetingRequest], MeetingView | null>('finish-meeting-recording'),
  /** Writes a new summary. `hint` is what the window knows about the meeting. */
  generateMeetingSummary: request<[id: string, hint?: SummaryHint], MeetingView>('generate-meeting-summary'),
  getMeeting: request<[id: string], MeetingView>('get-meeting'),
  listMeetings: request<[], ListedMeeting[]>('list-meetings'),
  listUpcomingMeetings: request<[], CalendarEvents>('list-upcoming-meetings'),
  meetingMediaUrl: request<[id: string, folder?: string], MeetingMedia>('meeting-media-url'),
  meetingParticipantDecide: request<
    [id: string, folder: string, name: string, decision: ParticipantDecision],
    Participant[]
  >('meeting-participant-decide'),
  meetingParticipantMembers: request<[], SuggestedMember[]>('meeting-participant-members'),
  meetingParticipantRename: request<[id: string, folder: string, from: string, to: string], RenamedParticipant>(
    'meeting-participant-rename',
  ),
  meetingParticipants: request<[id: string, folder?: string], Participant[]>('meeting-participants'),
  /** What is known about the meeting that the user is in. Empty if it could be one of several. */
  meetingUnderWay: request<[], RecorderOptions>('meeting-under-way'),
  openMeetingJoin: request<[link: string], boolean>('open-meeting-join'),
  /** Prepares the speech tools during the countdown. Returns whether they are ready. */
  prepareMeetingTranscribe: request<[], boolean>('prepare-meeting-transcribe'),
  /** Without an id, this retries the meeting whose processing was interrupted last. */
  retryMeetingProcessing: request<[id: string], MeetingView>('retry-meeting-processing'),
  reviseMeetingSummary: request<[id: string, instruction: string, hint?: SummaryHint], MeetingView>(
    'revise-meeting-summary',
  ),
  saveMeetingKeep: request<[id: string, keep: KeepChoices], MeetingView>('save-meeting-keep'),
  updateMeeting: request<[id: string, patch: MeetingPatch], MeetingView>('update-meeting'),
  /** Returns whether there will be captions. The meeting is recorded in any case. */
  waitLiveTranscribeReady: request<[id: string], boolean>('wait-live-transcribe-ready'),
  /** The events that the calendars returned while Tavlo was looking for meetings. */
  onCalendarEvents: subscription<[told: CalendarEvents]>('calendar-events'),
  onMeetingUpdated: subscription<[meeting: MeetingView]>('meeting-updated'),
};
