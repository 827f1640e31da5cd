import { inBackground } from '../core/in-background';
import { userError } from '../core/user-error';
import type { Openers } from '.';

const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** Whether the interface may open an address in the user's browser: HTTPS anywhere, HTTP only on this computer. */
export function externalLinkAllowed(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const { protocol, hostname } = new URL(value);
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname.toLowerCase()));
}

/** Opens a web page in the user's browser, whichever that is, without waiting for it. */
export function openInChrome(address: unknown, { openAddress }: Pick<Openers, 'openAddress'>): void {
  if (typeof address !== 'string' || !/^https?:\/\//i.test(address)) {
    throw userError('INVALID_LINK', 'Cannot open link: URL is missing or invalid.');
  }
  inBackground('tavlo: open link', () => openAddress(address));
}
