import { request, subscription } from '../core/operation';
import type { PublicSettings, SavedSettings } from '../core/settings-values';
import type { AccountView, SignUpDetails } from './account-status';
import type {
  AssistantConnector,
  AssistantConnectorPatch,
  Invitation,
  OrgMember,
  Referral,
  WorkspaceListing,
} from './api';
import type { AppliedConnections } from './workspace-connections';

export const accountOperations = {
  accountCancelBrowserAuth: request<[], void>('account-cancel-browser-auth'),
  accountSignInBrowser: request<[], AccountView>('account-sign-in-browser'),
  accountSignUpBrowser: request<[], AccountView>('account-sign-up-browser'),
  accountSwitch: request<[userId: string], AccountView>('account-switch'),
  growthReferral: request<[], Referral>('growth-referral'),
  mcpCloudIssueToken: request<[name?: string], { token?: string; error?: string }>('mcp-cloud-issue-token'),
  mcpCloudPatch: request<[patch: AssistantConnectorPatch], AssistantConnector>('mcp-cloud-patch'),
  mcpCloudRevoke: request<[clientId?: string], Record<string, unknown>>('mcp-cloud-revoke'),
  mcpCloudStatus: request<[], AssistantConnector>('mcp-cloud-status'),
  openAccountConsole: request<[], boolean>('account-open-console'),
  workspaceAdminUrl: request<[], string>('workspace-admin-url'),
  workspaceInvite: request<[orgId: string, email: string, role?: string], Invitation>('workspace-invite'),
  accountApplyWorkspaceConnections: request<[], AppliedConnections & { settings: PublicSettings }>(
    'account-apply-workspace-connections',
  ),
  workspaceList: request<[], WorkspaceListing>('workspace-list'),
  workspaceMembers: request<[], OrgMember[]>('workspace-members'),
  workspaceSetActive: request<[orgId: string | null], SavedSettings>('workspace-set-active'),
  accountSignOut: request<[], AccountView>('account-sign-out'),
  accountStatus: request<[], AccountView>('account-status'),
  accountUseOwnLibrary: request<[], AccountView>('account-use-own-library'),
  /** Whether this computer has recordings of an account that it doesn't remember. */
  hasOthersRecordings: request<[], boolean>('account-others-recordings'),
  onAccountStatus: subscription<[AccountView]>('account-status'),

  // From outside: for tests and other programs that control a window.
  accountSignIn: request<[email: string, password: string], AccountView>('account-sign-in'),
  accountSignInGoogle: request<[], AccountView>('account-sign-in-google'),
  accountSignUp: request<[email: string, password: string, details?: SignUpDetails], AccountView>('account-sign-up'),
  accountStatusRefresh: request<[], AccountView>('account-status-refresh'),
  growthEvent: request<[event: { type: string }], Record<string, unknown>>('growth-event'),
  growthFlags: request<[], Record<string, unknown>>('growth-flags'),
};
