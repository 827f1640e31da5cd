import type { RequestHandlers } from '../core/operation';
import type { SettingsStore } from '../core/settings-values';
import type { WorkspaceDirectory } from './directory-cache';
import type { accountOperations } from './operations';
import type { WorkspaceConnections } from './workspace-connections';

const NOTHING_SUPPLIED = {
  workspaceConnectionProviders: [],
  workspaceS3Connected: false,
  workspaceAiConnected: false,
};

type Parts = {
  directory: Pick<WorkspaceDirectory, 'workspaceList' | 'activeOrgMembers'>;
  connections: Pick<WorkspaceConnections, 'applyWorkspaceConnectionsQuiet'>;
  settings: Pick<SettingsStore, 'current' | 'saveSettings' | 'publicSettings'>;
};

export function workspaceRequests({ directory, connections, settings }: Parts) {
  return {
    workspaceList: () => directory.workspaceList(),
    workspaceMembers: async () => (await directory.activeOrgMembers()).members,
    workspaceSetActive: async (orgId) => {
      const activeWorkspaceOrgId = orgId || null;
      const isOther = activeWorkspaceOrgId !== settings.current().activeWorkspaceOrgId;
      // What the one before supplied ends with it, also when the new one cannot be asked now.
      const saved = settings.saveSettings({ activeWorkspaceOrgId, ...(isOther && NOTHING_SUPPLIED) });
      await connections.applyWorkspaceConnectionsQuiet();
      return saved;
    },
    accountApplyWorkspaceConnections: async () => {
      const applied = await connections.applyWorkspaceConnectionsQuiet();
      return { ...applied, settings: settings.publicSettings() };
    },
  } satisfies RequestHandlers<typeof accountOperations>;
}
