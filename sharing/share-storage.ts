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

/** What goes online for one link. */
type SharedFiles = { video: UploadBody | null; transcript: string };
export type ShareKeys = { videoKey: string | null; transcriptKey: string | null };

/** A place for the files of one link. It knows what it has begun to store, so that all of that can go again. */
export type ShareStorage = {
  source: 'user' | 'global';
  upload: (files: SharedFiles, signal?: AbortSignal) => Promise<ShareKeys>;
  discard: () => Promise<void>;
  /** An address that reads an object, for a place that needs one signed here. */
  readUrl?: (key: string, lifetimeSeconds: number) => Promise<string>;
};

/** Some ids have characters that a key can't. Two ids never come to the same one. */
function keyId(recordingId: string): string {
  if (isShareId(recordingId)) return recordingId;
  const digest = createHash('sha256').update(recordingId).digest('hex').slice(0, 8);
  const made = `${recordingId.replaceAll('_', '-')}-${digest}`;
  if (!isShareId(made)) throw userError('INVALID_RECORDING_ID', 'Invalid recording id.');
  return made;
}

const ignored = () => {};

type Shared = {
  recordingId: string;
  userId: string;
  /** Of the film or sound; empty for a transcript alone. */
  extension: string;
};

/** The user's own bucket, or the workspace's. */
function bucketStorage(settings: Settings, { recordingId, userId, extension }: Shared): ShareStorage {
  const orgId = usesWorkspacePresign(settings) ? settings.activeWorkspaceOrgId : '';
  const id = keyId(recordingId);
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
    async upload({ video, transcript }, signal) {
      return {
        videoKey: video && (await put(keys.videoKey, video, signal)),
        transcriptKey: transcript ? await put(keys.transcriptKey, transcript, signal, 'text/plain') : null,
      };
    },
    async discard() {
      // In a workspace's bucket only its service can delete, and that one never heard of these files.
      const remove = (key: string) => (orgId ? putObject(settings, key, '') : removeOnlineKey(settings, key));
      for (const key of begun) await remove(key).catch(ignored);
    },
    readUrl: (key, lifetime) => signedGetUrl(settings, key, Math.min(lifetime, SHARE_TTL_SECONDS)),
  };
}

/** The maker's, for those who have no bucket. */
function hostedStorage(account: Account, { recordingId, userId, extension }: Shared): ShareStorage {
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
    async upload({ video, transcript }, signal) {
      const slot = await account.requestShareUpload({
        sourceRecordingId: recordingId,
        videoExt: extension || null,
        includeTranscript: transcript !== '',
      });
      keys = [slot.videoKey, slot.transcriptKey].filter((key): key is string => Boolean(key));
      const forVideo = { key: slot.videoKey, address: slot.videoUploadUrl, signal };
      const forTranscript = { key: slot.transcriptKey, address: slot.transcriptUploadUrl, signal };
      return {
        videoKey: video && (await put(forVideo, video)),
        transcriptKey: transcript ? await put(forTranscript, transcript, 'text/plain') : null,
      };
    },
    async discard() {
      if (keys.length) await account.abortShareUpload(keys).catch(ignored);
    },
  };
}

/** Refuses at once what a place does not take. */
export function chooseShareStorage(settings: Settings, account: Account, shared: Shared): ShareStorage {
  const hasBucket = userS3Configured(settings) || usesWorkspacePresign(settings);
  return hasBucket ? bucketStorage(settings, shared) : hostedStorage(account, shared);
}
