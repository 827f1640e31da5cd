import { randomBytes } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Account } from '../../account/account';
import type { LibraryContext } from '../../account/library-context';
import type { SecretFiles } from '../../account/secret-file';
import { inBackground } from '../../core/in-background';
import { readJsonRecord, writeStateFileSync } from '../../core/state-file';
import type { Catalogue } from '../../library/catalogue/catalogue';
import type { Library } from '../../library/library';
import type { RecordingView } from '../../library/recording-view';
import type { StorageSettings } from '../../library/storage';
import { createCloudPull } from './cloud-pull';
import { createPhoneImport, type MeetingsHere, nobodyHere } from './import-phone-file';
import { createImportedIds } from './imported-ids';
import { fileMetaFromHeader } from './phone-items';
import { createReceiver, type PhoneReceiverStatus } from './phone-receiver';

const PAIRS = 'phone-pairs.bin';
/** Earlier versions stored the keys unencrypted. */
const PLAIN_PAIRS = 'phone-pairs.json';

type PhoneParts = {
  userData: string;
  secrets: Pick<SecretFiles, 'readJsonSecret' | 'writeJsonSecret' | 'secretStorageReady'>;
  account: Account;
  accountHome: () => string;
  settings: () => StorageSettings;
  libraryContext: () => LibraryContext;
  isBound: (userId: string) => boolean;
  catalogue: Catalogue;
  library: Library;
  meetings: MeetingsHere;
  ownedFiles: {
    copyPlainFile: (source: string, path: string) => Promise<void>;
    protectAtRest: (path: string) => Promise<void>;
  };
  /** Whether the user has chosen that nothing is sent to the hosted AI. */
  isPrivateMode: () => boolean;
  showRecording: (view: RecordingView) => void;
  onStatus: (status: PhoneReceiverStatus) => void;
};

/** Gets recordings from the phone, over the local network and from the account. */
export function createPhone({ userData, secrets, account, libraryContext, library, ownedFiles, ...parts }: PhoneParts) {
  const imported = createImportedIds(parts.accountHome, () => parts.settings().localBucket);
  const phoneImport = createPhoneImport({
    ...parts,
    imported,
    ...ownedFiles,
    recordings: library.recordings,
    libraryContext,
    reportGrowthEvent: account.reportGrowthEvent,
  });
  const cloud = createCloudPull({ account, libraryContext, isBound: parts.isBound, imported, phone: phoneImport });
  const pairs = createPairs({ userData, secrets });
  const receiver = createReceiver({
    desktopId: rememberedId(join(userData, 'phone-sync-id.txt')),
    keyOf: (deviceId) => pairs.keyOf(deviceId, libraryContext().accountId),
    accept() {
      // Another account may be in use when the file has arrived.
      const began = libraryContext();
      if (!began.accountId) throw nobodyHere();
      return (header, path, newKey) => {
        if (newKey && header.deviceId) pairs.remember(String(header.deviceId), newKey, began.accountId);
        return phoneImport.importPhoneFile(fileMetaFromHeader(header, path), began);
      };
    },
  });

  return {
    async applyPhoneReceiver(on: boolean): Promise<void> {
      parts.onStatus(on ? await receiver.start() : receiver.stop());
    },
    status: receiver.status,
    /** Called when the library of an account has been opened. */
    libraryOpened() {
      inBackground('tavlo: phone-sync migrate meeting', phoneImport.migrateMisfiledPhoneMeetings);
      inBackground('tavlo: phone-sync pull', cloud.keepPulling);
    },
  };
}

/** Returns an id that is created only once for each installation. Phones find their key by it. */
function rememberedId(file: string) {
  let id = '';
  return () => {
    if (id) return id;
    try {
      id = readFileSync(file, 'utf8').trim();
    } catch {
      // There is no id yet.
    }
    if (!id) {
      id = randomBytes(8).toString('hex');
      writeStateFileSync(file, id);
    }
    return id;
  };
}

/**
 * The keys of paired phones, as `<key>:<account>`. Phones send automatically, and their recordings must not get into
 * the library of another user of this computer.
 */
function createPairs({ userData, secrets }: Pick<PhoneParts, 'userData' | 'secrets'>) {
  let known = new Map<string, string>();
  let areRead = false;
  const entries = (record: unknown) => Object.entries((record ?? {}) as Record<string, string>);

  function pairs(): Map<string, string> {
    if (areRead) return known;
    // While the keyring is locked, the stored keys can't be read. They are read later, so that a phone that is paired
    // meanwhile doesn't replace them.
    areRead = secrets.secretStorageReady();
    known = new Map([...entries(secrets.readJsonSecret(PAIRS)), ...known]);
    const plain = join(userData, PLAIN_PAIRS);
    const older = entries(readJsonRecord(plain));
    if (older.length) {
      known = new Map([...older, ...known]);
      if (secrets.writeJsonSecret(PAIRS, Object.fromEntries(known)).ok) rmSync(plain, { force: true });
    }
    return known;
  }

  return {
    keyOf(deviceId: string, accountId: string): Buffer | null {
      const [key = '', owner = ''] = pairs().get(deviceId)?.split(':') ?? [];
      // With nobody signed in the phone is still known, and only has to wait.
      const isMine = !owner || !accountId || owner === accountId;
      return key && isMine ? Buffer.from(key, 'hex') : null;
    },
    remember(deviceId: string, key: Buffer, accountId: string) {
      pairs().set(deviceId, `${key.toString('hex')}:${accountId}`);
      // Without a keyring, the phone is only known until the program ends.
      secrets.writeJsonSecret(PAIRS, Object.fromEntries(pairs()));
    },
  };
}
