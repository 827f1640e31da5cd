import { message, request, subscription } from '../core/operation';
import type { LocalAiFailedNotice } from './ai-privacy';
import type { OrgInstructionsStatus } from './org-instructions';
import type { TavloAiUsage } from './tavlo-ai';
import type { TavloAiAccess } from './tavlo-ai-sync';

export const aiOperations = {
  generateMeetingSummary: request<unknown[], unknown>('generate-meeting-summary'),
  meetingAsk: request<unknown[], unknown>('meeting-ask'),
  meetingAskStatus: request<unknown[], unknown>('meeting-ask-status'),
  orgInstructionsStatus: request<[], OrgInstructionsStatus>('org-instructions-status'),
  reviseCaptureSummary: request<[recordingId: string, instruction: string], string>('revise-capture-summary'),
  reviseMeetingSummary: request<unknown[], unknown>('revise-meeting-summary'),
  sendToAiCopyScreenshots: request<unknown[], unknown>('send-to-ai-copy-screenshots'),
  sendToAiCopySummary: request<unknown[], unknown>('send-to-ai-copy-summary'),
  sendToAiOpen: request<unknown[], unknown>('send-to-ai-open'),
  sendToAiPrepareScreenshots: request<unknown[], unknown>('send-to-ai-prepare-screenshots'),
  sendToAiRevealScreenshots: request<unknown[], unknown>('send-to-ai-reveal-screenshots'),
  tavloAiAccess: request<[], TavloAiAccess>('tavlo-ai-access'),
  tavloAiOptIn: request<[optIn: boolean], TavloAiAccess>('tavlo-ai-opt-in'),
  tavloAiUsage: request<[], TavloAiUsage>('tavlo-ai-usage'),
  sendToAiDragScreenshots: message<unknown[]>('send-to-ai-drag-screenshots'),
  onLocalAiFailed: subscription<[notice: LocalAiFailedNotice]>('local-ai-failed'),
};
