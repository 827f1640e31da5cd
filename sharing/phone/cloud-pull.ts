import { randomBytes } from 'node:crypto';
import { open, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Account } from '../../account/account';
import { isAccountUnchanged, type LibraryContext } from '../../account/library-context';
import { download } from '../../core/download';
import { userError } from '../../core/user-error';
import { workingFolder } from '../../core/working-folder';
import { requireLibraryFolder } from '../../library/storage';
import { isSecureAddress } from '../secure-address';
import { requireRoom } from './disk-room';
import { libraryId, type PhoneImport } from './import-phone-file';
import type { ImportedIds } from './imported-ids';
import { fileMetaFromHeader, mediaExtension } from './phone-items';

const EVERY_MS = 3 * 60_000;
const LIBRARY = '/me/mobile/library';

type PhoneLibraryItem = {
  recordingId?: string;
  receivedAt?: string;
  contentType?: string;
  objectKey?: string;
} & Record<string, unknown>;

type Outside = {
  account: Pick<Account, 'adminFetch' | 'statusWithoutWaiting' | 'signedInUserId'>;
  libraryContext: () => LibraryContext;
  /** Whether this user's library is in use. During a capture it stays in use, even if another user signs in. */
  isBound: (userId: string) => boolean;
  imported: ImportedIds;
  phone: Pick<PhoneImport, 'phoneIdTaken' | 'importPhoneFile'>;
};

/** Fetches what the phone has put into the user's account. */
export function createCloudPull({ account, libraryContext, isBound, imported, phone }: Outside) {
  let isPulling = false;
  let hasTimer = false;
  /** These come last the next time, so that one item that keeps failing doesn't block the others. */
  const failed = new Set<string>();

  const pathOf = (id: string, what: string) => `${LIBRARY}/${encodeURIComponent(id)}/${what}`;
  const confirm = (id: string) => account.adminFetch(pathOf(id, 'received'), { method: 'POST', body: {} });

  /** Downloads and imports an item. Returns whether it is in the library now. */
  async function fetchItem(id: string, item: PhoneLibraryItem, began: LibraryContext): Promise<boolean> {
    // Otherwise there would be no place for the file, and it would be downloaded again every few minutes.
    requireLibraryFolder({ localBucket: began.folder });
    const { getUrl } = await account.adminFetch<{ getUrl?: string }>(pathOf(id, 'download'));
    if (!getUrl) return false;
    if (!isSecureAddress(getUrl)) throw userError('DOWNLOAD_FAILED', 'Download failed (0).');
    const told = `${item.contentType ?? ''} ${item.objectKey ?? ''}`;
    const known = ['.mp4', '.webm', '.wav'].find((ending) => told.includes(ending.slice(1)));
    const extension = known ?? mediaExtension(item.objectKey ?? '');
    const path = join(workingFolder(), `tavlo-cloud-${libraryId(id)}-${randomBytes(6).toString('hex')}${extension}`);
    try {
      await (await open(path, 'wx', 0o600)).close();
      await download(getUrl, path, { onProgress: (received, total) => requireRoom(Math.max(0, total - received)) });
      if (!isAccountUnchanged(libraryContext, began)) return false;
      await phone.importPhoneFile(fileMetaFromHeader({ ...item, id }, path), began);
      return true;
    } finally {
      await rm(path, { force: true });
    }
  }

  async function pull() {
    const began = libraryContext();
    const { signedIn } = await account.statusWithoutWaiting();
    const isTheirs = () => isBound(account.signedInUserId()) && isAccountUnchanged(libraryContext, began);
    if (!signedIn || !began.accountId || !isTheirs()) return;
    const { items } = await account.adminFetch<{ items?: PhoneLibraryItem[] }>(LIBRARY);
    const offered = (Array.isArray(items) ? items : []).filter(({ recordingId }) => recordingId);
    const known = imported.read();
    const isLate = ({ recordingId }: PhoneLibraryItem) => Number(failed.has(String(recordingId)));
    for (const item of offered.sort((a, b) => isLate(a) - isLate(b))) {
      const id = String(item.recordingId);
      if (!isTheirs()) return;
      failed.add(id);
      const isHere = known.has(id) || (await phone.phoneIdTaken(id));
      // Another computer can have brought it into this library.
      if (isHere && !known.has(id) && isTheirs()) imported.add(id);
      const isNewlyHere = !isHere && (await fetchItem(id, item, began));
      const isUnconfirmed = isHere && !item.receivedAt;
      if (isNewlyHere || isUnconfirmed) await confirm(id);
      failed.delete(id);
    }
  }

  async function pullPhoneLibrary() {
    if (isPulling) return;
    isPulling = true;
    await pull().catch((error) => console.warn('tavlo: phone-sync pull', error));
    isPulling = false;
  }

  return {
    /** Downloads new recordings now and every few minutes. */
    async keepPulling() {
      if (!hasTimer) setInterval(() => void pullPhoneLibrary(), EVERY_MS).unref();
      hasTimer = true;
      await pullPhoneLibrary();
    },
  };
}
