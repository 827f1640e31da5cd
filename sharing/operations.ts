import { request, subscription } from '../core/operation';
import type { PhoneReceiverStatus } from './phone/phone-receiver';
import type { DirectShare, ShareContact } from './share-contact';
import type { RevokedLinks, ShareLinkView } from './share-links';
import type { ShareConsent } from './share-options';
import type { SlackIdentity, SlackStatus } from './slack/slack-connection';
import type { SlackShareResult } from './slack/slack-share';
import type { TeamsShareResult } from './teams/send-video';
import type { TeamsIdentity, TeamsStatus } from './teams/teams-connection';
import type { WhatsAppShare, WhatsAppShareResult, WhatsAppStatus } from './whatsapp/whatsapp';

/** Dialogs have to send every field of a share (`Required`). So the types notice if one forgets a new field. */
export const sharingOperations = {
  /** Stops sending this recording. */
  cancelShares: request<[recordingId: string], boolean>('cancel-shares'),
  createShareLinks: request<[recordingId: string, consent: Required<ShareConsent>], ShareLinkView>(
    'create-share-links',
  ),
  listShareLinks: request<[recordingId: string], ShareLinkView[]>('list-share-links'),
  phoneSyncStatus: request<[], PhoneReceiverStatus>('phone-sync-status'),
  revokeShareLinks: request<[recordingId: string], RevokedLinks>('revoke-share-links'),
  /** Returns the name of the film in the user's Videos folder. */
  saveFile: request<[recordingId: string], string>('save-file'),
  /** The program restarts afterwards, unless the user is in the middle of something. */
  slackConnect: request<[pastedAddress?: string, isInTheMiddle?: boolean], SlackIdentity>('slack-connect'),
  slackContacts: request<[query: string], ShareContact[]>('slack-contacts'),
  slackDisconnect: request<[], boolean>('slack-disconnect'),
  slackShare: request<[share: Required<DirectShare>], SlackShareResult>('slack-share'),
  slackStatus: request<[], SlackStatus>('slack-status'),
  teamsConnect: request<[], TeamsIdentity>('teams-connect'),
  teamsContacts: request<[query: string], ShareContact[]>('teams-contacts'),
  teamsDisconnect: request<[], boolean>('teams-disconnect'),
  teamsShare: request<[share: Required<DirectShare>], TeamsShareResult>('teams-share'),
  teamsStatus: request<[], TeamsStatus>('teams-status'),
  /** Copies one part of the recording that was shared last to the clipboard. The first part is 1. */
  whatsappCopyPart: request<[part: number], true>('whatsapp-copy-part'),
  whatsappShare: request<[share: WhatsAppShare], WhatsAppShareResult>('whatsapp-share'),
  onPhoneSyncStatus: subscription<[status: PhoneReceiverStatus]>('phone-sync-status'),

  // From outside, as `app/operations.ts` explains.
  whatsappStatus: request<[], WhatsAppStatus>('whatsapp-status'),
};
