const LOOPBACK_HOSTS = ['localhost', '127.0.0.1', '[::1]'];

/** Which addresses the interface may open in the user's browser: secure ones, and plain ones on this machine. */
export function externalLinkAllowed(value: unknown): value is string {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const { protocol, hostname } = new URL(value);
  return protocol === 'https:' || (protocol === 'http:' && LOOPBACK_HOSTS.includes(hostname.toLowerCase()));
}
