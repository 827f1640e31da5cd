import type { EncryptionStatus } from '../../library/encryption/encrypted-storage-integration';
import type { MigrationProgress } from '../../library/encryption/storage-migration';
import { errorMessageOr } from '../error-text';
import { DEFAULT_SITE } from '../links';
import type { Translate } from '../locale';

/** What the encryption card says about the files on this computer; it speaks English in every language. */
export function encryptionLine({ enabled, migrationStatus: migration }: EncryptionStatus) {
  const state = `Encryption is ${enabled ? 'on' : 'off'}.`;
  if (!migration?.started) return state;
  return `${state} Migration ${migration.completed ? 'finished' : 'not finished'} (${migration.processed ?? 0} files).`;
}

export const migrationLine = ({ phase, processed, total }: Partial<MigrationProgress>) =>
  `${phase ?? 'working'}: ${processed ?? 0} of ${total ?? 0}`;

const NETWORK_FAILURE = /ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|EPIPE|socket hang up/i;

/** The main process speaks English; the one failure that everybody meets is told in the user's language. */
export function updateFailureText(error: unknown, t: Translate) {
  const sentence = errorMessageOr(error, 'Could not check for updates.');
  const isUsual = sentence === 'Could not check for updates.' || NETWORK_FAILURE.test(sentence);
  return isUsual ? t('updateCheckFailed') : sentence;
}

/** The pages behind the links at the foot of the settings. The terms are the maker's own, whatever site is set. */
export function sitePages(siteUrl?: string) {
  const site = siteUrl?.replace(/\/+$/, '') || DEFAULT_SITE;
  return { changelog: `${site}/changelog/`, privacy: `${site}/privacy/`, terms: `${DEFAULT_SITE}/terms/` };
}
