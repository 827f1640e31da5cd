import { expect, test } from 'vitest';
import type { Translate } from '../locale';
import { translate } from '../strings';
import { slackErrorMessage, teamsErrorMessage, whatsappErrorMessage } from './share-errors';

const t: Translate = (...text) => translate('en', ...text);
const bridged = (message: string) => new Error(`Error invoking remote method 'share': Error: ${message}`);

test.each([
  [slackErrorMessage, 'missing_scope: needed im:write', 'This Slack sign-in is missing im:write. Click Add'],
  [slackErrorMessage, 'missing_scope: needed im:write: more', 'This Slack sign-in is missing im:write. Click Add'],
  [slackErrorMessage, 'missing_scope', 'This Slack app is missing a permission.'],
  [slackErrorMessage, 'token_revoked', 'Your Slack sign-in has ended. Click Add to Slack again'],
  [slackErrorMessage, 'ratelimited', 'ratelimited'],
  [teamsErrorMessage, 'AADSTS65001: The user has not consented.', 'Your organization needs to approve'],
  [teamsErrorMessage, 'Personal accounts are not supported.', 'Teams share needs a Microsoft 365'],
  [teamsErrorMessage, 'cannot_dm_self', 'Teams cannot open a chat with yourself.'],
  [whatsappErrorMessage, 'The upload timed out.', 'WhatsApp Web took too long'],
  [whatsappErrorMessage, 'Recording not found.', 'Recording not found.'],
])('%o explains "%s" as "%s"', (explain, message, beginning) => {
  expect(explain(bridged(message), t).slice(0, beginning.length)).toBe(beginning);
});
