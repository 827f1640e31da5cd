import type { AccountTokens } from '../../account/account-state';
import type { LibraryContext } from '../../account/library-context';
import type { SecretFiles } from '../../account/secret-file';
import type { RequestHandlers } from '../../core/operation';
import type { Settings } from '../../core/settings-values';
import type { Catalogue } from '../../library/catalogue/catalogue';
import type { Recordings } from '../../library/recordings';
import type { sharingOperations } from '../operations';
import type { ShareLedger } from '../share-ledger';
import type { SharesUnderWay } from '../shares-under-way';
import { createPendingSignIn } from './pending-sign-in';
import { createSlackApi, slackHost } from './slack-api';
import type { BUILT_IN_SLACK_APP } from './slack-app';
import { createSlackConnection } from './slack-connection';
import { createSlackPeople } from './slack-people';
import { createSlackShare } from './slack-share';
import { createSlackSignIn } from './slack-sign-in';

export type SlackParts = {
  settings: () => Settings;
  tokens: Pick<AccountTokens, 'slackToken' | 'slackUserToken' | 'slackRenewal'>;
  secrets: SecretFiles;
  accountHome: () => string;
  libraryContext: () => LibraryContext;
  catalogue: Pick<Catalogue, 'run' | 'transaction'>;
  recordings: Pick<Recordings, 'rowToShare'>;
  ledger: Pick<ShareLedger, 'rememberRecordingShare'>;
  underWay: SharesUnderWay;
  openInBrowser: (address: string) => Promise<unknown>;
  onBrowserReturned: () => unknown;
  publishAppConnections: () => void;
  restartIfQuiet: () => void;
  environment?: Record<string, string | undefined>;
  /** The port to which the browser returns. Slack knows the default one. */
  port?: number;
  /** The program's own app, as its maker has registered it with Slack. */
  ownApp?: typeof BUILT_IN_SLACK_APP;
};

/** Connects to the user's Slack account, finds people there, and sends recordings to them. */
export function createSlack(parts: SlackParts) {
  const { environment = process.env, secrets, libraryContext } = parts;
  // A program under test leaves the default port to the copy that its developer is using.
  const port = parts.port ?? (Number(environment.TAVLO_SLACK_PORT) || undefined);
  const slackApi = createSlackApi({ environment });
  const pending = createPendingSignIn(secrets);
  const signIn = createSlackSignIn({
    authorizeUrl: `${slackHost(environment)}/oauth/v2_user/authorize`,
    pending,
    accountId: () => libraryContext().accountId,
    openInBrowser: parts.openInBrowser,
    onBrowserReturned: parts.onBrowserReturned,
    port,
  });
  const people = createSlackPeople({ slackApi, slackShareToken: () => connection.slackShareToken() });
  const connection = createSlackConnection({
    ...parts,
    port,
    slackApi,
    environment,
    signIn,
    pending,
    rejected: people.rejected,
  });
  const slackShare = createSlackShare({ ...parts, slackApi, connection, people });

  return {
    signIn,
    /** What the account service is told about the connection. */
    connected: () => ({ connected: connection.slackShareToken() !== '', ...connection.readSlackIdentity() }),

    requests: {
      slackStatus: connection.slackStatus,
      slackConnect: connection.slackConnect,
      slackDisconnect: connection.slackDisconnect,
      async slackContacts(query) {
        await connection.renewIfDue();
        return people.slackContacts(query);
      },
      slackShare: (request) => parts.underWay.run(request.recordingId, (signal) => slackShare(request, signal)),
    } satisfies Partial<RequestHandlers<typeof sharingOperations>>,
  };
}
