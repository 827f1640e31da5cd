import type { Settings } from '../../core/settings-values';
import { slackClientId, slackReturnPage } from '../../resources/public-config.json';

/** The program as Slack knows it: its own app, or one that the user or their workspace has registered. */
export type SlackApp = {
  clientId: string;
  officialApp: boolean;
  clientSecret: string;
  /** Without a secret, somebody else trades the code that a sign-in ends with. */
  hostExchange: boolean;
  ready: boolean;
  canSignIn: boolean;
  /** What sends the browser on to this computer; empty where Slack itself does. */
  returnPage: string;
};

/** The product's own app. A build may be without one. */
export const OWN_APP = { clientId: slackClientId, returnPage: slackReturnPage };

const CLIENT_ID = /^\d+\.\d+$/;

type Given = Pick<Settings, 'slackClientId' | 'slackClientSecret'>;

export function resolveSlackApp(
  { slackClientId, slackClientSecret }: Given,
  environment: Record<string, string | undefined>,
  own = OWN_APP,
): SlackApp {
  const given = (slackClientId || environment.SLACK_CLIENT_ID || '').trim();
  const clientId = CLIENT_ID.test(given) ? given : own.clientId;
  const officialApp = clientId === own.clientId;
  const clientSecret = officialApp ? '' : (slackClientSecret || environment.SLACK_CLIENT_SECRET || '').trim();
  const ready = clientId !== '';
  // Others have registered the address of this computer, which Settings tells them.
  const returnPage = officialApp ? own.returnPage : '';
  return {
    clientId,
    officialApp,
    clientSecret,
    hostExchange: clientSecret === '',
    ready,
    canSignIn: ready,
    returnPage,
  };
}
