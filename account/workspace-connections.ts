import type { PublicSettings, SavedSettings, SettingsPatch, SettingsStore } from '../core/settings-values';
import type { AdminFetch, Organisation } from './api';
import { bakedPlatformSettingsPatch, loadBakedPlatformConnections } from './baked-connections';
import {
  type AppConnectionLink,
  type AppConnectionState,
  appConnectionSnapshot,
  type ConnectionRecord,
  mergeConnectionPatches,
  sanitizeAppConnectionLinks,
} from './connections-patch';
import { sameAccount } from './same-account';
import { adminApiBase, type Environment, requestJson } from './service-requests';

const PUBLIC_LIMIT_MS = 8_000;

export type WorkspaceConnectionPatch = {
  orgId: string | null;
  orgName: string | null;
  providers: string[];
  platformProviders: string[];
  patch: SettingsPatch;
};

export type AppliedConnections =
  | (WorkspaceConnectionPatch & { settings: PublicSettings; error?: SavedSettings['secretStorageError'] })
  | { orgId: null; providers: string[]; patch: null; error: 'apply_failed'; settings?: PublicSettings };

export type WorkspaceConnectionParts = {
  adminFetch: AdminFetch;
  settings: Pick<SettingsStore, 'current' | 'saveSettings'>;
  /** Whose answers the account service gives; empty until a session is in memory. */
  signedInUserId: () => string;
  /** Whose files are in use. */
  boundAccountId: () => string;
  /** The connected chat and calendar accounts. */
  connected: () => Omit<AppConnectionState, 'settings'>;
  environment?: Environment;
  bakedConnections?: () => ConnectionRecord[];
  log?: (text: string, error: unknown) => void;
};

export type WorkspaceConnections = ReturnType<typeof createWorkspaceConnections>;

/**
 * Fetches the connections that the platform and the workspace supply and puts them into the settings; tells the
 * account service which connections the user has made on this computer.
 */
export function createWorkspaceConnections(parts: WorkspaceConnectionParts) {
  const { adminFetch, settings, connected, log = console.error } = parts;
  const { environment = process.env, bakedConnections = loadBakedPlatformConnections } = parts;
  let linkReport: Promise<unknown> = Promise.resolve();

  async function publicPlatformConnections(): Promise<unknown> {
    try {
      const { ok, answer } = await requestJson(`${adminApiBase(environment)}/public/platform-connections`, {
        headers: { Accept: 'application/json' },
        timeoutMs: PUBLIC_LIMIT_MS,
      });
      if (ok && Array.isArray(answer.connections)) return answer.connections;
    } catch {
      // The list that came with the program does as well.
    }
    return bakedConnections();
  }

  async function fromBootstrap(preferredOrgId: string | null): Promise<WorkspaceConnectionPatch> {
    const query = preferredOrgId ? `?orgId=${encodeURIComponent(preferredOrgId)}` : '';
    const answer = await adminFetch(`/me/connections/bootstrap${query}`);
    const merged = mergeConnectionPatches(answer.platform ?? bakedConnections(), answer.org);
    const orgId = text(answer.orgId);
    if (orgId) merged.patch.activeWorkspaceOrgId = orgId;
    return describe(orgId, text(answer.orgName), merged);
  }

  /** For services that do not know the joint request yet. */
  async function fromSeparateRequests(preferredOrgId: string | null): Promise<WorkspaceConnectionPatch> {
    const unchanged = sameAccount(parts);
    const platform = await publicPlatformConnections();
    const { organizations } = await adminFetch<{ organizations?: Organisation[] }>('/me');
    const active = (Array.isArray(organizations) ? organizations : []).filter(
      (org) => org.memberStatus === 'active' && org.status === 'active',
    );
    const chosen =
      active.find(({ id }) => id === preferredOrgId) ?? active.find(({ type }) => type === 'team') ?? active[0];
    if (!chosen || !unchanged()) {
      const merged = mergeConnectionPatches(platform, []);
      // Nothing is known about the workspace, so what it supplied before stays.
      delete merged.patch.workspaceConnectionProviders;
      return describe(null, null, merged);
    }
    const connections = await adminFetch(`/orgs/${encodeURIComponent(chosen.id)}/connections/bootstrap`).then(
      (answer) => answer.connections,
      () => [],
    );
    const merged = mergeConnectionPatches(platform, connections);
    merged.patch.activeWorkspaceOrgId = chosen.id;
    return describe(chosen.id, text(chosen.name), merged);
  }

  function fromBuild(): WorkspaceConnectionPatch {
    const patch = bakedPlatformSettingsPatch(bakedConnections());
    delete patch.workspaceConnectionProviders;
    return { orgId: null, orgName: null, providers: [], platformProviders: [], patch };
  }

  /** Never fails: each source stands in for the one before. */
  async function fetchWorkspaceConnectionPatch(preferredOrgId: string | null): Promise<WorkspaceConnectionPatch> {
    return fromBootstrap(preferredOrgId)
      .catch(() => fromSeparateRequests(preferredOrgId))
      .catch(fromBuild);
  }

  async function applyWorkspaceConnectionsQuiet(): Promise<AppliedConnections> {
    try {
      const unchanged = sameAccount(parts);
      let asked: string | null;
      let found: WorkspaceConnectionPatch;
      do {
        asked = settings.current().activeWorkspaceOrgId;
        found = await fetchWorkspaceConnectionPatch(asked);
        if (!unchanged()) throw new Error('Another account was bound in the meantime.');
        // A workspace chosen during the wait must not be replaced by the answer for the one before.
      } while (settings.current().activeWorkspaceOrgId !== asked);
      const { secretStorageError, ...saved } = settings.saveSettings(found.patch, { fromWorkspace: true });
      publishAppConnections();
      return { ...found, settings: saved, ...(secretStorageError ? { error: secretStorageError } : {}) };
    } catch (error) {
      log('tavlo: workspace connections', error);
      return { orgId: null, providers: [], patch: null, error: 'apply_failed' };
    }
  }

  function currentAppLinks(): AppConnectionLink[] {
    return appConnectionSnapshot({ settings: settings.current(), ...connected() });
  }

  async function reportAppConnectionLinks(given: unknown) {
    const links = sanitizeAppConnectionLinks(given);
    return links.length ? adminFetch('/me/connection-links', { method: 'PUT', body: { links } }) : { links };
  }

  /** Reports go out one at a time, in the order of the calls; nobody waits for them. */
  function publishAppConnections() {
    try {
      const links = currentAppLinks();
      const unchanged = sameAccount(parts);
      linkReport = linkReport.then(() => (unchanged() ? reportAppConnectionLinks(links) : null)).catch(() => {});
    } catch (error) {
      log('tavlo: connection links', error);
    }
  }

  return {
    fetchWorkspaceConnectionPatch,
    applyWorkspaceConnectionsQuiet,
    currentAppLinks,
    reportAppConnectionLinks,
    publishAppConnections,
    linksReported: () => linkReport,
  };
}

type Merged = ReturnType<typeof mergeConnectionPatches>;

function describe(orgId: string | null, orgName: string | null, merged: Merged): WorkspaceConnectionPatch {
  return {
    orgId,
    orgName,
    providers: orgId === null ? [] : merged.workspaceConnectionProviders,
    platformProviders: merged.platformConnectionProviders,
    patch: merged.patch,
  };
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
