import { createHash } from 'node:crypto';

/** Follows the conventions of Gravatar, whose address is used unless the environment names another service. */
const AVATAR_SERVICE = 'https://www.gravatar.com';
const AVATAR_SIZE = 256;
const PROBE_LIMIT_MS = 2_500;

function normalizeEmail(email: string): string {
  return email.trim().toLowerCase();
}

function emailAvatarHash(email: string): string {
  return createHash('md5').update(normalizeEmail(email)).digest('hex');
}

function gravatarAvatarUrl(email: string, service = AVATAR_SERVICE): string {
  // Without `d=404`, the service returns a placeholder for people it doesn't know.
  return `${service.replace(/\/$/, '')}/avatar/${emailAvatarHash(email)}?s=${AVATAR_SIZE}&d=404`;
}

/** The address of the picture that belongs to an e-mail address, or empty text. */
export async function lookupEmailAvatar(email: string, service?: string): Promise<string> {
  if (!normalizeEmail(email).includes('@')) return '';
  const address = gravatarAvatarUrl(email, service);
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(PROBE_LIMIT_MS) });
    void response.body?.cancel();
    const type = response.headers.get('content-type');
    return response.ok && (!type || type.startsWith('image/')) ? address : '';
  } catch {
    return '';
  }
}
