import { message, request, subscription } from '../core/operation';
import type { RecordingView } from '../library/recording-view';
import type { LocalAiFailedNotice } from './ai-privacy';
import type { AskAvailability, AskResult } from './ask/ask';
import type { OrgInstructionsStatus } from './org-instructions';
import type { OpenInPlan } from './send-to-ai/ai-apps';
import type { SendToAiItem, SendToAiRequest } from './send-to-ai/send-to-ai';
import type { TavloAiUsage } from './tavlo-ai';
import type { TavloAiAccess } from './tavlo-ai-sync';

/** How many screenshots there are, and how many of them are shared. */
type SharedScreenshots = { total: number; count: number };

export const aiOperations = {
  /** `meetingId` is the meeting that the user has open. */
  meetingAsk: request<[question: string, meetingId?: string], AskResult>('meeting-ask'),
  meetingAskStatus: request<[], AskAvailability>('meeting-ask-status'),
  orgInstructionsStatus: request<[], OrgInstructionsStatus>('org-instructions-status'),
  reviseCaptureSummary: request<[recordingId: string, instruction: string], string>('revise-capture-summary'),
  /** Sends a private recording to Tavlo AI. From then on, it is treated like any other. */
  summariseWithTavloAi: request<[recordingId: string], RecordingView | null>('summarise-with-tavlo-ai'),
  sendToAiCopyScreenshots: request<[item: SendToAiItem], SharedScreenshots & { mode: 'file' | 'files' | 'image' }>(
    'send-to-ai-copy-screenshots',
  ),
  sendToAiCopySummary: request<[wish: SendToAiRequest], { ok: true; screenshotCount: number; textLength: number }>(
    'send-to-ai-copy-summary',
  ),
  sendToAiOpen: request<[wish: SendToAiRequest], OpenInPlan & { ok: true; screenshotCount: number }>('send-to-ai-open'),
  sendToAiPrepareScreenshots: request<[item: SendToAiItem], SharedScreenshots & { max: number; dir: string }>(
    'send-to-ai-prepare-screenshots',
  ),
  sendToAiRevealScreenshots: request<[item: SendToAiItem], SharedScreenshots & { dir: string }>(
    'send-to-ai-reveal-screenshots',
  ),
  tavloAiAccess: request<[], TavloAiAccess>('tavlo-ai-access'),
  tavloAiOptIn: request<[optIn: boolean], TavloAiAccess>('tavlo-ai-opt-in'),
  tavloAiUsage: request<[], TavloAiUsage>('tavlo-ai-usage'),
  sendToAiDragScreenshots: message<[item: SendToAiItem]>('send-to-ai-drag-screenshots'),
  /** How much of the notes is written, in percent. Null at the beginning, and if the AI doesn't tell. */
  onNotesProgress: subscription<[percent: number | null, id: string]>('notes-progress'),
  /** Null once a summary has been written after all. */
  onLocalAiFailed: subscription<[notice: LocalAiFailedNotice | null]>('local-ai-failed'),
};
