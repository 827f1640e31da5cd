import { cleanIpcError, failureCode } from '../error-text';

/** Why a share failed, in words that tell the user what to do. These texts are English in every language. */

const sentenceOf = (error: Error) => cleanIpcError(error.message);

const firstMatch = (message: string, rules: readonly [parts: readonly string[], sentence: string][]) =>
  rules.find(([parts]) => parts.some((part) => message.includes(part)))?.[1];

const SIGN_IN_STILL_OPEN = ['EADDRINUSE', 'still open'];
const NOT_HERE = 'This recording file is not on this PC.';

export function slackErrorMessage(error: unknown): string {
  if (!(error instanceof Error)) return 'Slack request failed.';
  const message = sentenceOf(error);
  const pkce = ['pkce_not_allowed', 'bad_client_secret', 'not set to allow desktop sign-in'];
  if (pkce.some((part) => message.includes(part))) {
    return 'Enable PKCE on the Tavlo Slack app (OAuth & Permissions), then Add to Slack again.';
  }
  if (message.includes('missing_scope')) {
    const scopes = /needed:?\s+([\w:.,-]+)/i.exec(message)?.[1]?.replace(/[:.]+$/, '');
    return scopes
      ? `This Slack sign-in is missing ${scopes}. Click Add to Slack again to grant it.`
      : 'This Slack app is missing a permission. Add to Slack again, then send.';
  }
  const known = firstMatch(message, [
    [
      ['invalid_auth', 'token_revoked', 'token_expired', 'account_inactive', 'not_authed'],
      'Your Slack sign-in has ended. Click Add to Slack again, then send.',
    ],
    [['did not issue a user token'], 'Reinstall the Slack app so a user token is issued, then sign in again.'],
    [['file_uploads_except_images_disabled'], 'This Slack workspace only allows image uploads.'],
    [['file_uploads_disabled', 'file_type_not_allowed'], 'This Slack workspace does not allow uploads of videos.'],
    [
      ['file_upload_size_restricted'],
      'This recording is larger than your Slack workspace allows. Share a link instead.',
    ],
    [['not_in_channel'], 'Slack could not open that DM.'],
    [['invalid_arguments'], 'Slack rejected the upload details. Restart Tavlo and try the share again.'],
    [['not on this PC'], NOT_HERE],
    [
      ['cannot_dm_self'],
      'Slack cannot send a DM to yourself. The video will be saved to your Slack files instead. Try Send again.',
    ],
    [SIGN_IN_STILL_OPEN, 'The last Slack sign-in is still open. Click Connect again.'],
  ]);
  return known ?? message;
}

const NO_PERSONAL_ACCOUNTS = [
  ...['mailboxnotenabled', 'organizationfromtenantguidnotfound', 'personal microsoft', 'msa', 'personal account'],
  'personal accounts are not supported',
];

export function teamsErrorMessage(error: unknown): string {
  if (!(error instanceof Error)) return 'Teams request failed.';
  const message = sentenceOf(error);
  const known = firstMatch(message.toLowerCase(), [
    [['cannot_dm_self'], 'Teams cannot open a chat with yourself. Pick a coworker.'],
    [
      NO_PERSONAL_ACCOUNTS,
      'Teams share needs a Microsoft 365 work or school account. Personal Microsoft accounts cannot send chat.',
    ],
    [
      ['authorization_requestdenied', 'aadsts65001', 'consentrequired', 'admin consent'],
      'Your organization needs to approve Teams chat and files for this app. Ask an admin to consent, then connect again.',
    ],
    [
      ['could not open a teams chat', 'chat does not exist'],
      'Teams could not open a chat with that person. They need to be in your organization.',
    ],
    [['not on this pc'], NOT_HERE],
    [
      SIGN_IN_STILL_OPEN.map((part) => part.toLowerCase()),
      'The last Teams sign-in is still open. Click Connect again.',
    ],
    [
      ['oauth client id', 'outlook) oauth'],
      'Add a Microsoft (Outlook) OAuth client ID in Settings, then connect Teams.',
    ],
  ]);
  return known ?? message;
}

export function whatsappErrorMessage(error: unknown): string {
  if (!(error instanceof Error)) return String(error ?? '') || 'WhatsApp share failed.';
  const message = sentenceOf(error);
  if (/ENOENT|not on this PC|QR|scan/i.test(message)) return message;
  if (/timed out|timeout/i.test(message)) return 'WhatsApp Web took too long to respond. Try again.';
  if (/auth/i.test(message)) return 'WhatsApp sign-in failed. Disconnect and scan the QR code again.';
  return message;
}

/** The user has stopped it; nobody needs to be told. */
export const isShareCancelled = (error: unknown) => failureCode(error) === 'SHARE_CANCELLED';
