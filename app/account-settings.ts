import { existsSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { removeOverriddenSettings } from '../account/connections-patch';
import { CONNECTION_SECRET_FILES } from '../account/secret-file';
import { applyPrivacyDefaults } from '../ai/ai-privacy';
import type { AccountSettings, ConnectionSettings, Supplied } from '../core/settings-values';
import { preserveUnreadable, readJsonRecord, requireJsonRecord, writeStateFileSync } from '../core/state-file';
import { userError } from '../core/user-error';

/** Reads and writes the settings that belong to one account. They are stored in its home. */

type Stored = Record<string, unknown>;

const SETTINGS = 'settings.json';
const SUPPLIED = 'supplied.json';
/** These settings belonged to accounts before the others did, and still have files of their own. */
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
export const toStoredSettings = ({ tavloAiOn: localModelEnabled, ...others }: Stored) => ({
  ...others,
  localModelEnabled,
});

/**
 * Returns null if the file is missing or damaged. Throws if it can't be read now, because it still contains what the
 * user has chosen.
 */
export function readSettingsFile(path: string): Stored | null {
  try {
    const stored = requireJsonRecord(path);
    return stored && fromFile(stored);
  } catch (error) {
    const sentence = `Tavlo cannot read its settings in the file ${path}. Check that you may read this file, and try again.`;
    throw userError('SETTINGS_UNREADABLE', sentence, error);
  }
}

/**
 * A damaged file no longer says whether the user has chosen to work offline. To be safe, Tavlo then works offline until
 * the user says otherwise.
 */
const whereDamaged = (name: string, path: string): Stored =>
  name === SETTINGS && existsSync(path) ? { workOffline: true } : {};

function readFiles(home: string): Stored {
  const read = (name: string) => readSettingsFile(join(home, name)) ?? whereDamaged(name, join(home, name));
  return Object.assign({}, ...FILES.map(read));
}

/**
 * Drops a `keepAudio` that the user has never chosen. Earlier versions didn't keep the sound of meetings by default,
 * and stored their defaults as well. Only they have stored `meetingKeepConfirmed` as false.
 */
function withSoundKept(stored: Stored): Stored {
  const { keepAudio: _, meetingKeepConfirmed, ...others } = stored;
  return meetingKeepConfirmed === false ? others : stored;
}

/** Reads the settings of an account. `notStored` has those that couldn't be written yet; the files win over them. */
export const readAccountSettings = (home: string, notStored: Stored = {}) =>
  applyPrivacyDefaults(withSoundKept({ ...notStored, ...readFiles(home) }));

export function writeAccountSettings(home: string, patch: Stored) {
  const all = Object.entries({ ...readAccountSettings(home), ...patch });
  for (const name of new Set(Object.keys(patch).map(fileOf))) {
    write(home, name, Object.fromEntries(all.filter(([setting]) => fileOf(setting) === name)));
  }
}

/** Reads what the account's workspace and the platform supply. */
export const readSupplied = (home: string) => readJsonRecord(join(home, SUPPLIED)) as Supplied | null;
export const writeSupplied = (home: string, supplied: Supplied) => write(home, SUPPLIED, supplied);

function write(home: string, name: string, record: Stored) {
  mkdirSync(home, { recursive: true, mode: 0o700 });
  preserveUnreadable(join(home, name));
  writeStateFileSync(join(home, name), JSON.stringify(toStoredSettings(record)));
}

type Earlier = {
  userData: string;
  /** The homes of the account that gets the settings, and of the library's owner. */
  home: string;
  ownersHome: string;
  account: Partial<AccountSettings>;
  connections: Partial<ConnectionSettings>;
};

/**
 * Moves settings that earlier versions kept for the whole computer to the account that was used last. No other account
 * gets them, because what one person has agreed to says nothing about the next. There are two exceptions: the choice of
 * the catalogue goes to the owner of the library, and if the computer worked offline, every account does so until its
 * user says otherwise.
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
  // Only connections that the user has entered come with a secret. The service supplies and removes all others.
  const workspace = removeOverriddenSettings(connections, {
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
