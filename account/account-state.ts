import type { PlatformWindow } from '../platform';

/** The access that a provider has given to the user's account there. */
export type OAuthTokens = {
  accessToken: string;
  refreshToken: string;
  /** Milliseconds since the epoch. */
  expiresAt: number;
  email: string;
  /** The client that the access was given to, and the only one that can renew it. Missing in earlier versions. */
  clientId?: string;
  /** The permissions that were asked for. */
  scope?: string;
};

/** The connections of the account that is signed in. */
export type AccountTokens = {
  slackToken: string;
  slackUserToken: string;
  /** Renews Slack's access where that expires after half a day. */
  slackRenewal: OAuthTokens | null;
  googleTokens: OAuthTokens | null;
  outlookTokens: OAuthTokens | null;
  teamsTokens: OAuthTokens | null;
};

/** The account's part of what the whole main process shares. */
export type AccountState = AccountTokens & {
  mainWindow: PlatformWindow | null;
  /** Whether the startup has opened the catalogue. From then on, each change of account opens the new one itself. */
  databaseReady: boolean;
  /** Whether the user is signed in, or offline with a saved session. If not, the program only offers to sign in. */
  appUnlocked: boolean;
  libraryMismatch: { ownerId: string; currentUserId: string } | null;
};
