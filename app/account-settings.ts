import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { withoutOwnAccess } from '../account/connections-patch';
import { CONNECTION_SECRET_FILES } from '../account/secret-file';
import { applyPrivacyDefaults } from '../ai/ai-privacy';
import type { AccountSettings, ConnectionSettings, Supplied } from '../core/settings-values';
import { preserveUnreadable, readJsonRecord, requireJsonRecord, writeStateFileSync } from '../core/state-file';
import { userError } from '../core/user-error';

/** The settings that lie in an account's home, and end with the account. */

type Stored = Record<string, unknown>;

const SETTINGS = 'settings.json';
const SUPPLIED = 'supplied.json';
/** These were the account's own before the others were, and have kept their files. */
const OTHER_FILES: Record<string, string> = {
  activeWorkspaceOrgId: 'workspace.json',
  database: 'catalogue.json',
  postgresUrl: 'catalogue.json',
};
const FILES = [SETTINGS, ...new Set(Object.values(OTHER_FILES))];
const fileOf = (setting: string) => OTHER_FILES[setting] ?? SETTINGS;

/** Tavlo AI's switch has kept its former name in the files. */
const fromFile = ({ localModelEnabled: tavloAiOn, ...others }: Stored): Stored =>
  tavloAiOn === undefined ? others : { ...others, tavloAiOn };
export const forFile = ({ tavloAiOn: localModelEnabled, ...others }: Stored) => ({ ...others, localModelEnabled });

/** Null for a damaged file and for none. One that can't be read now still holds what the user has chosen. */
export function readSettingsFile(path: string): Stored | null {
  try {
    const stored = requireJsonRecord(path);
    return stored && fromFile(stored);
  } catch (error) {
    const sentence = `Tavlo cannot read its settings in the file ${path}. Check that you may read this file, and try again.`;
    throw userError('SETTINGS_UNREADABLE', sentence, error);
  }
}

/** Whoever had chosen to work offline does so until they say otherwise: a damaged file no longer tells. */
const whereDamaged = (name: string, path: string): Stored =>
  name === SETTINGS && existsSync(path) ? { workOffline: true } : {};

function readFiles(home: string): Stored {
  const read = (name: string) => readSettingsFile(join(home, name)) ?? whereDamaged(name, join(home, name));
  return Object.assign({}, ...FILES.map(read));
}

/**
 * Earlier versions did not keep the sound of meetings unless somebody said so, and stored that with all else that nobody
 * had said. Only they have stored as well that the question was still to come.
 */
function withSoundKept(stored: Stored): Stored {
  const { keepAudio: _, meetingKeepConfirmed, ...others } = stored;
  return meetingKeepConfirmed === false ? others : stored;
}

/** What the account has set, and below it what could not be stored there yet. */
export const readAccountSettings = (home: string, notStored: Stored = {}) =>
  applyPrivacyDefaults(withSoundKept({ ...notStored, ...readFiles(home) }));

export function writeAccountSettings(home: string, patch: Stored) {
  const all = Object.entries({ ...readAccountSettings(home), ...patch });
  for (const name of new Set(Object.keys(patch).map(fileOf))) {
    write(home, name, Object.fromEntries(all.filter(([setting]) => fileOf(setting) === name)));
  }
}

/** What its workspace and the platform supply. */
export const readSupplied = (home: string) => readJsonRecord(join(home, SUPPLIED)) as Supplied | null;
export const writeSupplied = (home: string, supplied: Supplied) => write(home, SUPPLIED, supplied);

function write(home: string, name: string, record: Stored) {
  mkdirSync(home, { recursive: true, mode: 0o700 });
  preserveUnreadable(join(home, name));
  writeStateFileSync(join(home, name), JSON.stringify(forFile(record)));
}

type Earlier = {
  userData: string;
  /** Of the account that they go to, and of the library's owner. */
  home: string;
  ownersHome: string;
  account: Partial<AccountSettings>;
  connections: Partial<ConnectionSettings>;
};

/**
 * Earlier versions kept all this for the whole computer. It becomes that of the account that used them last, and of nobody
 * else: what one person has agreed to says nothing about the next. Only the catalogue was always its owner's, and working
 * offline ends for nobody before they have said so.
 */
export function takeOver({ userData, home, ownersHome, account, connections }: Earlier) {
  const isHere = (name: string) => existsSync(join(home, name));
  mkdirSync(home, { recursive: true, mode: 0o700 });
  for (const name of Object.values(CONNECTION_SECRET_FILES)) {
    if (existsSync(join(userData, name)) && !isHere(name)) renameSync(join(userData, name), join(home, name));
  }
  const give = (to: string, settings: Stored) => writeAccountSettings(to, { ...settings, ...readFiles(to) });
  const { database, postgresUrl, ...choices } = account;
  if (database) give(ownersHome, { database, postgresUrl });
  // Whoever has entered these has a secret for them, too. All others were supplied, and go when the service says so.
  const workspace = withoutOwnAccess(connections, {
    s3SecretSet: isHere(CONNECTION_SECRET_FILES.s3Secret),
    summaryApiKeySet: isHere(CONNECTION_SECRET_FILES.summaryApiKey),
  });
  const entered = Object.entries(connections).filter(([setting]) => !(setting in workspace));
  give(home, applyPrivacyDefaults({ ...choices, ...Object.fromEntries(entered) }));
  const { activeWorkspaceOrgId = null } = readFiles(home) as Partial<AccountSettings>;
  writeSupplied(home, { workspace, orgId: activeWorkspaceOrgId });

  if (!account.workOffline) return;
  for (const other of readdirSync(dirname(home), { withFileTypes: true })) {
    if (other.isDirectory()) give(join(dirname(home), other.name), { workOffline: true });
  }
}
