import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { SettingsStore } from '../core/settings-values';
import { writeStateFileSync } from '../core/state-file';
import { resultIfFast } from './account-service';
import type { AccountApi, Organisation, OrgMember, WorkspaceListing } from './api';
import { preferredOrganization } from './preferred-organization';
import { sameAccount } from './same-account';

type Directory = {
  organizations: Organisation[];
  members: OrgMember[];
  /** The workspace that the members belong to. */
  membersOrgId: string;
  canCreateTeamWorkspace: boolean;
};

type DirectoryParts = {
  /** The home of the bound account. */
  accountHome: () => string;
  boundAccountId: () => string;
  signedInUserId: () => string;
  settings: Pick<SettingsStore, 'current' | 'forAccount'>;
} & Pick<AccountApi, 'listWorkspaces' | 'listOrgMembers'>;

export type WorkspaceDirectory = ReturnType<typeof createWorkspaceDirectory>;

function emptyDirectory(): Directory {
  return { organizations: [], members: [], membersOrgId: '', canCreateTeamWorkspace: false };
}

/** The workspaces and members of the bound account, kept in its home for the times without a network. */
export function createWorkspaceDirectory(parts: DirectoryParts) {
  const { accountHome, signedInUserId, settings, listWorkspaces, listOrgMembers } = parts;
  let directory = emptyDirectory();

  const directoryPath = () => join(accountHome(), 'directory.json');

  function loadDirectoryCache() {
    directory = emptyDirectory();
    try {
      const stored = JSON.parse(readFileSync(directoryPath(), 'utf8'));
      directory = { ...directory, ...stored };
      if (!Array.isArray(directory.organizations)) directory.organizations = [];
      if (!Array.isArray(directory.members)) directory.members = [];
    } catch {
      // The next answer of the service fills it again.
    }
  }

  function writeDirectoryCache() {
    try {
      mkdirSync(accountHome(), { recursive: true, mode: 0o700 });
      writeStateFileSync(directoryPath(), JSON.stringify(directory));
    } catch {
      // The cache is only a convenience for times without a network.
    }
  }

  function clearDirectoryCache() {
    directory = emptyDirectory();
    try {
      rmSync(directoryPath(), { force: true });
    } catch {
      // Nothing in it is secret.
    }
  }

  function rememberOrganizations({ organizations, canCreateTeamWorkspace }: WorkspaceListing) {
    directory = { ...directory, organizations, canCreateTeamWorkspace };
    writeDirectoryCache();
    const { activeWorkspaceOrgId: active } = settings.current();
    if (organizations.some(({ id }) => id === active)) return;
    // If the user was removed from a workspace, its storage refuses their online links, and that of another team must not
    // get them by itself.
    const next = (active && organizations.find(({ id }) => isPersonal(id))) || preferredOrganization(organizations);
    if (next) settings.forAccount().save({ activeWorkspaceOrgId: next.id });
  }

  /** Whether this is the user's own workspace, not one that a team shares. */
  const isPersonal = (orgId: string) =>
    directory.organizations.some(({ id, type }) => id === orgId && type === 'personal');

  const cachedList = (): WorkspaceListing => {
    const { organizations, canCreateTeamWorkspace } = directory;
    return { organizations, canCreateTeamWorkspace };
  };

  async function readWorkspaces(): Promise<WorkspaceListing> {
    const unchanged = sameAccount(parts);
    const list = await listWorkspaces();
    if (!unchanged()) return cachedList();
    if (list.offline) return directory.organizations.length ? cachedList() : list;
    // When signed out, the list is empty, which says nothing about the account's workspaces.
    if (signedInUserId()) rememberOrganizations(list);
    return list;
  }

  async function workspaceList(): Promise<WorkspaceListing> {
    const reading = readWorkspaces();
    const isKnown = directory.organizations.length > 0;
    return isKnown ? ((await resultIfFast(reading)) ?? cachedList()) : reading;
  }

  async function activeOrgMembers(): Promise<{ orgId: string; members: OrgMember[] }> {
    const unchanged = sameAccount(parts);
    const cachedMembers = (orgId: string) => (directory.membersOrgId === orgId ? directory.members : []);
    let orgId = settings.current().activeWorkspaceOrgId;
    if (!orgId) {
      const { organizations } = await workspaceList();
      orgId = preferredOrganization(organizations)?.id ?? directory.membersOrgId;
    }
    if (!orgId) return { orgId: '', members: [] };
    try {
      const members = await listOrgMembers(orgId);
      if (unchanged()) {
        directory = { ...directory, members, membersOrgId: orgId };
        writeDirectoryCache();
        return { orgId, members };
      }
    } catch {
      // Offline, or no longer a member. The last known members are used.
    }
    if (!unchanged()) orgId = settings.current().activeWorkspaceOrgId ?? directory.membersOrgId;
    return { orgId, members: cachedMembers(orgId) };
  }

  return {
    loadDirectoryCache,
    clearDirectoryCache,
    workspaceList,
    activeOrgMembers,
    isPersonal,
  };
}
