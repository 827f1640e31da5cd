import { request, subscription } from '../core/operation';
import type { AttachedFile, AttachmentTarget } from './attach-file';

export const meetingsOperations = {
  attachChatFile: request<[target?: AttachmentTarget], AttachedFile | null>('attach-chat-file'),
  beginMeetingRecording: request<unknown[], unknown>('begin-meeting-recording'),
  calendarConnect: request<unknown[], unknown>('calendar-connect'),
  calendarDisconnect: request<unknown[], unknown>('calendar-disconnect'),
  calendarStatus: request<unknown[], unknown>('calendar-status'),
  createMeetingNotes: request<unknown[], unknown>('create-meeting-notes'),
  deleteMeeting: request<unknown[], unknown>('delete-meeting'),
  finishMeetingRecording: request<unknown[], unknown>('finish-meeting-recording'),
  getMeeting: request<unknown[], unknown>('get-meeting'),
  listMeetings: request<unknown[], unknown>('list-meetings'),
  listUpcomingMeetings: request<unknown[], unknown>('list-upcoming-meetings'),
  meetingMediaUrl: request<unknown[], unknown>('meeting-media-url'),
  meetingParticipantDecide: request<unknown[], unknown>('meeting-participant-decide'),
  meetingParticipantMembers: request<unknown[], unknown>('meeting-participant-members'),
  meetingParticipantRename: request<unknown[], unknown>('meeting-participant-rename'),
  meetingParticipants: request<unknown[], unknown>('meeting-participants'),
  openMeetingJoin: request<unknown[], unknown>('open-meeting-join'),
  prepareMeetingTranscribe: request<unknown[], unknown>('prepare-meeting-transcribe'),
  retryMeetingProcessing: request<unknown[], unknown>('retry-meeting-processing'),
  saveMeetingKeep: request<unknown[], unknown>('save-meeting-keep'),
  updateMeeting: request<unknown[], unknown>('update-meeting'),
  waitLiveTranscribeReady: request<unknown[], unknown>('wait-live-transcribe-ready'),
  onMeetingUpdated: subscription<unknown[]>('meeting-updated'),
};
