import type { PublicSettings, SettingsStore, Supplied } from '../core/settings-values';
import { adminApiBase, type Environment, requestJson } from './account-service';
import type { AdminFetch, Organisation } from './api';
import { loadBakedPlatformConnections } from './baked-connections';
import {
  type AppConnectionLink,
  type AppConnectionState,
  appConnectionSnapshot,
  type ConnectionRecord,
  sanitizeAppConnectionLinks,
  suppliedByPlatform,
  suppliedByWorkspace,
} from './connections-patch';
import { sameAccount } from './same-account';

const PUBLIC_LIMIT_MS = 8_000;
const RETRY_AFTER_MS = 60_000;

/** Parts that could not be fetched are missing. */
type Told = Supplied & { orgName: string | null };

export type AppliedConnections =
  | (Told & { settings: PublicSettings; error?: undefined })
  | { orgId: null; error: 'apply_failed'; settings?: PublicSettings };

type WorkspaceConnectionParts = {
  adminFetch: AdminFetch;
  settings: Pick<SettingsStore, 'current' | 'forAccount'>;
  /** The user for whom the account service answers; empty until a session is in memory. */
  signedInUserId: () => string;
  /** The account whose files are in use. */
  boundAccountId: () => string;
  /** The connected chat and calendar accounts. */
  connected: () => Omit<AppConnectionState, 'settings'>;
  environment?: Environment;
  bakedConnections?: () => ConnectionRecord[];
  log?: (text: string, error: unknown) => void;
  retryAfterMs?: number;
};

export type WorkspaceConnections = ReturnType<typeof createWorkspaceConnections>;

/**
 * Fetches the connections that the platform and the workspace supply and puts them into the settings; tells the
 * account service which connections the user has made on this computer.
 */
export function createWorkspaceConnections(parts: WorkspaceConnectionParts) {
  const { adminFetch, settings, connected, signedInUserId, log = console.error } = parts;
  const { retryAfterMs = RETRY_AFTER_MS } = parts;
  const { environment = process.env, bakedConnections = loadBakedPlatformConnections } = parts;
  let retry: NodeJS.Timeout | undefined;
  let linkReport: Promise<unknown> = Promise.resolve();

  async function publicPlatformConnections(): Promise<Supplied['platform']> {
    const { ok, answer } = await requestJson(`${adminApiBase(environment)}/public/platform-connections`, {
      headers: { Accept: 'application/json' },
      timeoutMs: PUBLIC_LIMIT_MS,
    });
    return ok && Array.isArray(answer.connections) ? suppliedByPlatform(answer.connections) : undefined;
  }

  async function askAtOnce(preferredOrgId: string | null): Promise<Told> {
    const query = preferredOrgId ? `?orgId=${encodeURIComponent(preferredOrgId)}` : '';
    const answer = await adminFetch(`/me/connections/bootstrap${query}`);
    const { platform = bakedConnections(), org, orgId, orgName } = answer;
    return {
      platform: suppliedByPlatform(platform),
      workspace: suppliedByWorkspace(org),
      orgId: text(orgId),
      orgName: text(orgName),
    };
  }

  /** For services that don't support the combined request yet. */
  async function askOneByOne(preferredOrgId: string | null): Promise<Told> {
    const unchanged = sameAccount(parts);
    const platform = await publicPlatformConnections().catch(() => undefined);
    const profile = await adminFetch<{ organizations?: Organisation[] }>('/me').catch(() => null);
    const active = (Array.isArray(profile?.organizations) ? profile.organizations : []).filter(
      (org) => org.memberStatus === 'active' && org.status === 'active',
    );
    const chosen =
      active.find(({ id }) => id === preferredOrgId) ?? active.find(({ type }) => type === 'team') ?? active[0];
    if (!chosen || !unchanged()) return { platform, orgId: null, orgName: null };
    const workspace = await adminFetch(`/orgs/${encodeURIComponent(chosen.id)}/connections/bootstrap`).then(
      ({ connections }) => suppliedByWorkspace(connections),
      () => undefined,
    );
    return { platform, workspace, orgId: chosen.id, orgName: text(chosen.name) };
  }

  /** Never fails: parts that can't be fetched are missing. */
  const fetchWorkspaceConnections = (preferredOrgId: string | null): Promise<Told> =>
    askAtOnce(preferredOrgId).catch(() => askOneByOne(preferredOrgId));

  async function applyWorkspaceConnectionsQuiet(): Promise<AppliedConnections> {
    clearTimeout(retry);
    try {
      const unchanged = sameAccount(parts);
      const account = settings.forAccount();
      let asked: string | null;
      let found: Told;
      do {
        asked = settings.current().activeWorkspaceOrgId;
        found = await fetchWorkspaceConnections(asked);
        if (!unchanged()) throw new Error('Another account was bound in the meantime.');
        // A workspace chosen during the wait must not be replaced by the answer for the one before.
      } while (settings.current().activeWorkspaceOrgId !== asked);
      const isIncomplete = !found.platform || (asked && !found.workspace);
      if (isIncomplete && signedInUserId()) retryLater();
      const saved = account.supply({ ...found, orgId: found.orgId ?? asked });
      publishAppConnections();
      return { ...found, settings: saved };
    } catch (error) {
      log('tavlo: workspace connections', error);
      return { orgId: null, error: 'apply_failed' };
    }
  }

  /** The program often starts before the network does. */
  function retryLater() {
    clearTimeout(retry);
    retry = setTimeout(applyWorkspaceConnectionsQuiet, retryAfterMs).unref();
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
    applyWorkspaceConnectionsQuiet,
    publishAppConnections,
    linksReported: () => linkReport,
  };
}

const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
