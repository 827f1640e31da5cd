import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../../core/folders';

/** The OAuth client that Tavlo uses at Google. */
export type GoogleClient = { clientId: string; clientSecret: string; source: 'settings' | 'baked' | 'none' };
type BakedClient = Pick<GoogleClient, 'clientId' | 'clientSecret'>;

const BAKED_FILE = join(moduleFolder, 'google-oauth.json');

/** The client that comes with the build; null when it has none. */
function loadBakedGoogleClient(file = BAKED_FILE): BakedClient | null {
  try {
    const { clientId = '', clientSecret = '' } = JSON.parse(readFileSync(file, 'utf8')).googleCalendar;
    return clientId.trim() ? { clientId: clientId.trim(), clientSecret: clientSecret.trim() } : null;
  } catch {
    return null;
  }
}

type Choices = {
  settingsId?: string;
  settingsSecret?: string;
  envId?: string;
  envSecret?: string;
  baked?: BakedClient | null;
};

/** The user's own client counts only with its secret, without which Google refuses it. */
export function resolveGoogleCalendarClient(choices: Choices): GoogleClient {
  const { settingsId, settingsSecret, envId, envSecret, baked = loadBakedGoogleClient() } = choices;
  const clientId = (settingsId || envId || '').trim();
  const clientSecret = (settingsSecret || envSecret || '').trim();
  if (clientId && clientSecret) return { clientId, clientSecret, source: 'settings' };
  if (baked) return { ...baked, source: 'baked' };
  return { clientId, clientSecret, source: clientId ? 'settings' : 'none' };
}
