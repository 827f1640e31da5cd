import { createHash } from 'node:crypto';
import type { Account } from '../account/account';
import type { UploadBody } from '../account/put-to-address';
import type { Settings } from '../core/settings-values';
import { userError } from '../core/user-error';
import { contentType } from '../library/folders';
import {
  putObject,
  removeOnlineKey,
  SHARE_TTL_SECONDS,
  scopedShareKeys,
  signedGetUrl,
  usesWorkspacePresign,
} from '../library/object-storage';
import { isSecureAddress } from './secure-address';
import { isShareId, shareKeyOwnedBy, shareTranscriptKey, shareVideoKey, userS3Configured } from './share-options';

/** How much of a recording's id fits beside the hash, because a share id has at most 80 characters. */
const LONGEST_NAMED = 71;

/** What is uploaded for one link. */
type SharedFiles = { video: UploadBody | null; transcript: string };
export type ShareKeys = { videoKey: string | null; transcriptKey: string | null };

/** A place for the files of one link. It remembers what it has begun to store, so that all of it can be deleted. */
export type ShareStorage = {
  source: 'user' | 'global';
  /** Whether only the user can delete files there. */
  isOwn: boolean;
  upload: (files: SharedFiles, signal?: AbortSignal) => Promise<ShareKeys>;
  discard: () => Promise<void>;
  /** Returns an address from which an object can be read, if it has to be signed on this computer. */
  readUrl?: (key: string, lifetimeSeconds: number) => Promise<string>;
};

/**
 * Makes the id for an object key, because some recordings have characters in their id that a key can't have. Each
 * recording, and each of its places, gets a different one.
 */
function keyId(recordingId: string, place: number): string {
  if (place === 1 && isShareId(recordingId)) return recordingId;
  const named = place === 1 ? recordingId : `${recordingId} ${place}`;
  const digest = createHash('sha256').update(named).digest('hex').slice(0, 8);
  const made = `${recordingId.replaceAll('_', '-').slice(0, LONGEST_NAMED)}-${digest}`;
  if (!isShareId(made)) throw userError('INVALID_RECORDING_ID', 'Invalid recording id.');
  return made;
}

/**
 * Returns the id of the first place that no earlier link uses. Files that an interrupted upload has left there are
 * overwritten.
 */
function freeKeyId(recordingId: string, taken: string[]): string {
  for (let place = 1; ; place += 1) {
    const id = keyId(recordingId, place);
    if (!taken.some((key) => key.includes(`/shares/${id}/`))) return id;
  }
}

const ignored = () => {};

/** Storages have no common error code for this. */
const isFull = ({ name, message }: Error) => /quota|storage ?full|\(507\)/i.test(`${name} ${message}`);

type Shared = {
  recordingId: string;
  userId: string;
  /** The extension of the film or sound. Empty if only a transcript is shared. */
  extension: string;
  /** The links that the recording already has. They stay until the new one works. */
  earlier: { keys: string[]; end: () => Promise<unknown> };
};

/** Stores files in the user's own bucket, or in the workspace's. */
function bucketStorage(settings: Settings, { recordingId, userId, extension, earlier }: Shared): ShareStorage {
  const orgId = usesWorkspacePresign(settings) ? settings.activeWorkspaceOrgId : '';
  const id = freeKeyId(recordingId, earlier.keys);
  const keys = orgId
    ? scopedShareKeys(orgId, userId, id, extension || 'mp4')
    : { videoKey: shareVideoKey(userId, id, extension), transcriptKey: shareTranscriptKey(userId, id) };
  const begun: string[] = [];
  const put = async (key: string, body: UploadBody, signal?: AbortSignal, type = contentType(key)) => {
    begun.push(key);
    await putObject(settings, key, body, type, signal);
    return key;
  };
  return {
    source: 'user',
    isOwn: !orgId,
    async upload({ video, transcript }, signal) {
      return {
        videoKey: video && (await put(keys.videoKey, video, signal)),
        transcriptKey: transcript ? await put(keys.transcriptKey, transcript, signal, 'text/plain') : null,
      };
    },
    async discard() {
      // In a workspace's bucket, only the service can delete, and it doesn't know these files. So they are replaced by
      // empty ones.
      const remove = (key: string) => (orgId ? putObject(settings, key, '') : removeOnlineKey(settings, key));
      for (const key of begun) await remove(key).catch(ignored);
    },
    readUrl: (key, lifetime) => signedGetUrl(settings, key, Math.min(lifetime, SHARE_TTL_SECONDS)),
  };
}

/** Stores files with the maker of the program, for users without a bucket. */
function hostedStorage(account: Account, { recordingId, userId, extension, earlier }: Shared): ShareStorage {
  let keys: string[] = [];
  type Slot = { key?: string; address?: string; signal?: AbortSignal };
  const put = async ({ key, address, signal }: Slot, body: UploadBody, type?: string) => {
    if (!key) return null;
    if (!shareKeyOwnedBy(userId, key)) {
      throw userError('FOREIGN_SHARE_KEY', 'Share files must stay in your folder.');
    }
    if (!isSecureAddress(address)) throw userError('SHARE_UPLOAD_FAILED', 'Share upload failed (0).');
    await account.putShareObject(address, body, type ?? contentType(key), signal);
    return key;
  };
  return {
    source: 'global',
    isOwn: false,
    async upload({ video, transcript }, signal) {
      const slot = await account.requestShareUpload({
        sourceRecordingId: recordingId,
        videoExt: extension || null,
        includeTranscript: transcript !== '',
      });
      const given = [slot.videoKey, slot.transcriptKey].filter((key): key is string => Boolean(key));
      // If the service has only one place for each recording, revoking the earlier link afterwards would delete the new
      // files.
      if (given.some((key) => earlier.keys.includes(key))) await earlier.end();
      keys = given;
      const forVideo = { key: slot.videoKey, address: slot.videoUploadUrl, signal };
      const forTranscript = { key: slot.transcriptKey, address: slot.transcriptUploadUrl, signal };
      // The transcript comes first. Its address would no longer be valid after a film that takes an hour to upload.
      const transcriptKey = transcript ? await put(forTranscript, transcript, 'text/plain') : null;
      return { videoKey: video && (await put(forVideo, video)), transcriptKey };
    },
    async discard() {
      if (keys.length) await account.abortShareUpload(keys).catch(ignored);
    },
  };
}

/** Chooses the place for the files of a link. Throws right away if it can't take them. */
export function chooseShareStorage(settings: Settings, account: Account, shared: Shared): ShareStorage {
  const hasBucket = userS3Configured(settings) || usesWorkspacePresign(settings);
  const storage = hasBucket ? bucketStorage(settings, shared) : hostedStorage(account, shared);
  return {
    ...storage,
    upload: (files, signal) =>
      storage.upload(files, signal).catch(async (error) => {
        // If there isn't enough space for both, the earlier link has to go first.
        if (!shared.earlier.keys.length || !isFull(error)) throw error;
        await storage.discard();
        await shared.earlier.end();
        return storage.upload(files, signal);
      }),
  };
}
