import { cleanIpcError, failureCode } from '../error-text';
import type { TextKey, Translate } from '../locale';

/** Explains why a share failed, and what the user can do. Unknown failures keep the message of the main process. */

const sentenceOf = (error: Error) => cleanIpcError(error.message);

const firstMatch = (message: string, rules: readonly [parts: readonly string[], text: TextKey][]) =>
  rules.find(([parts]) => parts.some((part) => message.includes(part)))?.[1];

const SIGN_IN_STILL_OPEN = ['EADDRINUSE', 'still open'];

export function slackErrorMessage(error: unknown, t: Translate): string {
  if (!(error instanceof Error)) return t('slackFailed');
  const message = sentenceOf(error);
  const pkce = ['pkce_not_allowed', 'bad_client_secret', 'not set to allow desktop sign-in'];
  if (pkce.some((part) => message.includes(part))) {
    return t('slackNeedsPkce');
  }
  if (message.includes('missing_scope')) {
    const scopes = /needed:?\s+([\w:.,-]+)/i.exec(message)?.[1]?.replace(/[:.]+$/, '');
    return scopes ? t('slackNeedsScopes', { scopes }) : t('slackNeedsPermission');
  }
  const known = firstMatch(message, [
    [['invalid_auth', 'token_revoked', 'token_expired', 'account_inactive', 'not_authed'], 'slackSignInOver'],
    [['did not issue a user token'], 'slackNeedsReinstall'],
    [['file_uploads_except_images_disabled'], 'slackOnlyImages'],
    [['file_uploads_disabled', 'file_type_not_allowed'], 'slackNoVideos'],
    [['file_upload_size_restricted'], 'slackTooLarge'],
    [['not_in_channel'], 'slackNoDm'],
    [['invalid_arguments'], 'slackRejected'],
    [['not on this PC'], 'recordingNotHere'],
    [['cannot_dm_self'], 'slackNotToSelf'],
    [SIGN_IN_STILL_OPEN, 'slackSignInOpen'],
  ]);
  return known ? t(known) : message;
}

const NO_PERSONAL_ACCOUNTS = [
  ...['mailboxnotenabled', 'organizationfromtenantguidnotfound', 'personal microsoft', 'msa', 'personal account'],
  'personal accounts are not supported',
];

export function teamsErrorMessage(error: unknown, t: Translate): string {
  if (!(error instanceof Error)) return t('teamsFailed');
  const message = sentenceOf(error);
  const known = firstMatch(message.toLowerCase(), [
    [['cannot_dm_self'], 'teamsNotToSelf'],
    [NO_PERSONAL_ACCOUNTS, 'teamsNeedsWorkAccount'],
    [['authorization_requestdenied', 'aadsts65001', 'consentrequired', 'admin consent'], 'teamsNeedsApproval'],
    [['could not open a teams chat', 'chat does not exist'], 'teamsNoChat'],
    [['not on this pc'], 'recordingNotHere'],
    [SIGN_IN_STILL_OPEN.map((part) => part.toLowerCase()), 'teamsSignInOpen'],
    [['oauth client id', 'outlook) oauth'], 'teamsLacksClient'],
  ]);
  return known ? t(known) : message;
}

export function whatsappErrorMessage(error: unknown, t: Translate): string {
  if (!(error instanceof Error)) return String(error ?? '') || t('whatsappFailed');
  const message = sentenceOf(error);
  if (/ENOENT|not on this PC|QR|scan/i.test(message)) return message;
  if (/timed out|timeout/i.test(message)) return t('whatsappSlow');
  if (/auth/i.test(message)) return t('whatsappSignInFailed');
  return message;
}

/** Whether the user has stopped the share, which needs no message. */
export const isShareCancelled = (error: unknown) => failureCode(error) === 'SHARE_CANCELLED';
