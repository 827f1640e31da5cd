import { mkdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { TOKEN_FILES } from '../../account/account-home';
import type { AccountTokens, OAuthTokens } from '../../account/account-state';
import { isAccountUnchanged, type LibraryContext } from '../../account/library-context';
import { isFresh } from '../../account/provider-access';
import type { SecretFiles } from '../../account/secret-file';
import type { Settings } from '../../core/settings-values';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';
import { told } from '../../core/told-failures';
import { userError } from '../../core/user-error';
import { createCodeExchange, isUserToken, type SignInCode, type SlackTokens } from './code-exchange';
import type { PendingSignIn } from './pending-sign-in';
import { isRejectedAuthError, type SlackApi } from './slack-api';
import { type BUILT_IN_SLACK_APP, resolveSlackApp } from './slack-app';
import { parseCallbackCode, redirectTo, type SlackSignIn } from './slack-sign-in';

const IDENTITY_FILE = 'slack-identity.json';

export type SlackIdentity = { userId: string; user: string; team: string };

export type SlackStatus = {
  connected: boolean;
  hasCredentials: boolean;
  canSignIn: boolean;
  needsSignIn: boolean;
  /** There was a connection, but Slack no longer accepts it. */
  ended?: boolean;
  /** Only set without a connection. */
  hostExchange?: boolean;
  /** The user has approved, and has to connect once more to finish. */
  pendingSignIn?: boolean;
  via?: 'user' | 'bot';
} & Partial<SlackIdentity>;

type Outside = {
  slackApi: SlackApi;
  settings: () => Settings;
  environment: Record<string, string | undefined>;
  /** Loaded again from the account's data folder whenever the account changes. */
  tokens: Pick<AccountTokens, 'slackToken' | 'slackUserToken' | 'slackRenewal'>;
  secrets: Pick<SecretFiles, 'writeSecret' | 'writeJsonSecret' | 'secretStorageReady'>;
  accountHome: () => string;
  libraryContext: () => LibraryContext;
  signIn: SlackSignIn;
  pending: PendingSignIn;
  /** Keeps a token that Slack has refused from being tried again right away. */
  rejected: { note: (token: string) => void; forget: () => void };
  /** Tells the account service what is connected. */
  publishAppConnections: () => void;
  /** Restarts the program, unless something is under way. */
  restartIfQuiet: () => void;
  port?: number;
  ownApp?: typeof BUILT_IN_SLACK_APP;
};

export type SlackConnection = ReturnType<typeof createSlackConnection>;

/** The user's own Slack account, so that messages come from them and not from an app. */
export function createSlackConnection(outside: Outside) {
  const { slackApi, settings, environment, tokens, secrets, signIn, pending, rejected, libraryContext } = outside;
  const { exchangeSlackCode, renewTokens } = createCodeExchange({
    slackApi,
    settings,
    environment,
    redirect: (app) => redirectTo(app, outside.port),
  });
  let renewing: Promise<void> | null = null;
  const slackApp = () => resolveSlackApp(settings(), environment, outside.ownApp);

  const userToken = () => (isUserToken(tokens.slackUserToken) ? tokens.slackUserToken : '');
  /** During development, the token can come from the environment. */
  function botToken() {
    const { slackClientId, slackClientSecret } = settings();
    const hasOwnApp = slackClientId !== '' && slackClientSecret !== '';
    return (!hasOwnApp && !tokens.slackUserToken && environment.SLACK_BOT_TOKEN) || tokens.slackToken;
  }
  const slackShareToken = () => userToken() || botToken();

  // --- Who it is ----------------------------------------------------------------------------------------------------

  const identityFile = () => join(outside.accountHome(), IDENTITY_FILE);

  function readSlackIdentity(): SlackIdentity | null {
    const stored = readJsonRecord(identityFile());
    if (!stored) return null;
    const text = (name: string) => (typeof stored[name] === 'string' ? stored[name] : '');
    return { userId: text('userId'), user: text('user'), team: text('team') };
  }

  /** Asks Slack who the user is, and stores the answer for when Slack can't be reached. */
  async function identity(token: string, signal?: AbortSignal): Promise<SlackIdentity> {
    const began = libraryContext();
    const answer = await slackApi<{ user_id?: string; user?: string; team?: string }>('auth.test', { token, signal });
    const found = { userId: answer.user_id ?? '', user: answer.user ?? '', team: answer.team ?? '' };
    if (isAccountUnchanged(libraryContext, began) && slackShareToken() === token) {
      try {
        mkdirSync(dirname(identityFile()), { recursive: true, mode: 0o700 });
        writeStateFileSync(identityFile(), JSON.stringify(found));
      } catch {
        // It is still known in this run.
      }
    }
    return found;
  }

  // --- Signing in ---------------------------------------------------------------------------------------------------

  function storeSlackTokens({ botToken: slackToken, userToken: slackUserToken, renewal = null }: SlackTokens) {
    secrets.writeSecret(TOKEN_FILES.slackUserToken, slackUserToken);
    secrets.writeSecret(TOKEN_FILES.slackToken, slackToken);
    secrets.writeJsonSecret(TOKEN_FILES.slackRenewal, renewal);
    Object.assign(tokens, { slackToken, slackUserToken, slackRenewal: renewal });
    rejected.forget();
    if (!slackToken && !slackUserToken) rmSync(identityFile(), { force: true });
    outside.publishAppConnections();
  }

  /**
   * Called before each request. Never throws: if the renewal fails, Slack's answer to the request says what is wrong.
   */
  async function renewIfDue(): Promise<void> {
    const held = tokens.slackRenewal;
    if (!held || held.accessToken !== tokens.slackUserToken || isFresh(held, Date.now())) return;
    renewing ??= renew(held)
      .catch((error) => console.warn('tavlo: access to Slack', error))
      .finally(() => {
        renewing = null;
      });
    await renewing;
  }

  async function renew(held: OAuthTokens) {
    const began = libraryContext();
    const { userToken, renewal = null } = await renewTokens(held);
    // Another connection or account may be in use by now. The values are compared, because saving the settings loads
    // the same tokens again.
    const isSame = tokens.slackRenewal?.refreshToken === held.refreshToken && isAccountUnchanged(libraryContext, began);
    if (!isUserToken(userToken) || !isSame) return;
    // The old tokens are used up. If the disk is full, the new ones work at least in this run.
    Object.assign(tokens, { slackUserToken: userToken, slackRenewal: renewal });
    storeSlackTokens({ botToken: tokens.slackToken, userToken, renewal });
  }

  /**
   * Whether the user of this account has approved a sign-in that isn't finished. It must be one that we have begun, or
   * the approval could be anybody's.
   */
  function hasApproval() {
    const left = pending.read();
    return Boolean(left?.code && left.verifier) && left?.accountId === libraryContext().accountId;
  }

  /** Signs in through the browser, unless the user has approved already. */
  async function signInForCode(restarts = false): Promise<SignInCode> {
    if (!hasApproval()) pending.clear();
    return signIn.connect(slackApp(), restarts);
  }

  async function finishSignIn(began: LibraryContext, given: SignInCode) {
    const received = await exchangeSlackCode(slackApp(), given);
    if (!isAccountUnchanged(libraryContext, began)) throw userError(...told.slackSignInCancelled);
    storeSlackTokens(received);
    pending.clear();
  }

  /** Returns the code in an address that the user has copied from the browser, or null if there is none. */
  function takePastedCode(pasted: string): SignInCode | null {
    const code = parseCallbackCode(pasted);
    if (!code) return null;
    const verifier = pending.read()?.verifier ?? '';
    pending.clear();
    return { code, verifier };
  }

  async function slackConnect(pasted = '', isInTheMiddle = false): Promise<SlackIdentity> {
    if (!slackApp().canSignIn) {
      throw userError('NO_SLACK_APP', 'Slack sign-in is not configured for this install.');
    }
    // Without a keyring, the new tokens are only in memory, and a restart would lose them.
    const restarts = !isInTheMiddle && secrets.secretStorageReady();
    const began = libraryContext();
    await finishSignIn(began, takePastedCode(pasted) ?? (await signInForCode(restarts)));
    const found = await identity(slackShareToken());
    if (restarts) outside.restartIfQuiet();
    return found;
  }

  /** Returns the token for sharing. If there is none yet, lets the user sign in first. */
  async function ensureSlack(): Promise<string> {
    await renewIfDue();
    if (userToken() || !slackApp().ready) return slackShareToken();
    const began = libraryContext();
    await finishSignIn(began, await signInForCode());
    return slackShareToken();
  }

  // --- How it stands ------------------------------------------------------------------------------------------------

  async function slackStatus(): Promise<SlackStatus> {
    await renewIfDue();
    const { ready, canSignIn, hostExchange } = slackApp();
    const disconnected: SlackStatus = {
      connected: false,
      hasCredentials: ready,
      canSignIn,
      hostExchange,
      needsSignIn: true,
      pendingSignIn: hasApproval(),
    };
    const token = slackShareToken();
    if (!token || (ready && !userToken())) return disconnected;
    const connectedAs = (found: SlackIdentity): SlackStatus => ({
      connected: true,
      ...found,
      hasCredentials: true,
      canSignIn: true,
      needsSignIn: false,
      via: userToken() ? 'user' : 'bot',
    });
    try {
      const found = await identity(token);
      rejected.forget();
      return connectedAs(found);
    } catch (error) {
      if (isRejectedAuthError(error)) {
        rejected.note(token);
        return { ...disconnected, ended: true };
      }
      const known = readSlackIdentity();
      return known?.user || known?.team ? connectedAs(known) : disconnected;
    }
  }

  return {
    slackApp,
    slackShareToken,
    renewIfDue,
    readSlackIdentity,
    identity,
    slackStatus,
    slackConnect,
    ensureSlack,
    slackDisconnect() {
      storeSlackTokens({ botToken: '', userToken: '' });
      return true;
    },
  };
}
