import type { Organisation } from './api';

/** The workspace to start in: the first team, else the first at all. */
export function preferredOrganization(organizations: Organisation[]): Organisation | undefined {
  const isActive = (value: unknown) => value === undefined || value === null || value === 'active';
  const active = organizations.filter(({ memberStatus, status }) => isActive(memberStatus) && isActive(status));
  return active.find(({ type }) => type === 'team') ?? active[0];
}
