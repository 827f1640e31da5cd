import type { RequestHandlers } from '../core/operation';
import type { SettingsStore } from '../core/settings-values';
import { resultIfFast } from './account-service';
import type { WorkspaceDirectory } from './directory-cache';
import type { accountOperations } from './operations';
import type { WorkspaceConnections } from './workspace-connections';

type Parts = {
  directory: Pick<WorkspaceDirectory, 'workspaceList' | 'activeOrgMembers'>;
  connections: Pick<WorkspaceConnections, 'applyWorkspaceConnectionsQuiet'>;
  settings: Pick<SettingsStore, 'forAccount' | 'publicSettings'>;
};

export function workspaceRequests({ directory, connections, settings }: Parts) {
  return {
    workspaceList: () => directory.workspaceList(),
    workspaceMembers: async () => (await directory.activeOrgMembers()).members,
    workspaceSetActive: async (orgId) => {
      const saved = settings.forAccount().save({ activeWorkspaceOrgId: orgId || null });
      await resultIfFast(connections.applyWorkspaceConnectionsQuiet());
      return saved;
    },
    accountApplyWorkspaceConnections: async () => {
      const applied = await connections.applyWorkspaceConnectionsQuiet();
      return { ...applied, settings: settings.publicSettings() };
    },
  } satisfies RequestHandlers<typeof accountOperations>;
}
