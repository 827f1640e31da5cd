import type { Settings } from '../../core/settings-values';
import { slackClientId, slackReturnPage } from '../../resources/public-config.json';

/** The app that Slack knows: the program's own, or one that the user or their workspace has registered. */
export type SlackApp = {
  clientId: string;
  officialApp: boolean;
  clientSecret: string;
  /** Without a secret, a service has to exchange the code of a sign-in. */
  hostExchange: boolean;
  ready: boolean;
  canSignIn: boolean;
  /** The page that sends the browser on to this computer. Empty if Slack does that itself. */
  returnPage: string;
};

/** The program's own app. Some builds have none. */
export const BUILT_IN_SLACK_APP = { clientId: slackClientId, returnPage: slackReturnPage };

const CLIENT_ID = /^\d+\.\d+$/;

type Given = Pick<Settings, 'slackClientId' | 'slackClientSecret'>;

export function resolveSlackApp(
  { slackClientId, slackClientSecret }: Given,
  environment: Record<string, string | undefined>,
  own = BUILT_IN_SLACK_APP,
): SlackApp {
  const given = (slackClientId || environment.SLACK_CLIENT_ID || '').trim();
  const clientId = CLIENT_ID.test(given) ? given : own.clientId;
  const officialApp = clientId === own.clientId;
  const clientSecret = officialApp ? '' : (slackClientSecret || environment.SLACK_CLIENT_SECRET || '').trim();
  const ready = clientId !== '';
  // Other apps are registered with the address of this computer, which the settings show.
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
