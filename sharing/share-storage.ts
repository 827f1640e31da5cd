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

/** Of a recording's id, beside the digest: a share id has 80 characters at most. */
const LONGEST_NAMED = 71;

/** What goes online for one link. */
type SharedFiles = { video: UploadBody | null; transcript: string };
export type ShareKeys = { videoKey: string | null; transcriptKey: string | null };

/** A place for the files of one link. It knows what it has begun to store, so that all of that can go again. */
export type ShareStorage = {
  source: 'user' | 'global';
  /** Whether only the user can delete there. */
  isOwn: boolean;
  upload: (files: SharedFiles, signal?: AbortSignal) => Promise<ShareKeys>;
  discard: () => Promise<void>;
  /** An address that reads an object, for a place that needs one signed here. */
  readUrl?: (key: string, lifetimeSeconds: number) => Promise<string>;
};

/** Some ids have characters that a key can't. Two ids never come to the same one, nor two places of one recording. */
function keyId(recordingId: string, place: number): string {
  if (place === 1 && isShareId(recordingId)) return recordingId;
  const named = place === 1 ? recordingId : `${recordingId} ${place}`;
  const digest = createHash('sha256').update(named).digest('hex').slice(0, 8);
  const made = `${recordingId.replaceAll('_', '-').slice(0, LONGEST_NAMED)}-${digest}`;
  if (!isShareId(made)) throw userError('INVALID_RECORDING_ID', 'Invalid recording id.');
  return made;
}

/** The first place that no earlier link has. What a killed upload has left in one is written over by the next. */
function freeKeyId(recordingId: string, taken: string[]): string {
  for (let place = 1; ; place += 1) {
    const id = keyId(recordingId, place);
    if (!taken.some((key) => key.includes(`/shares/${id}/`))) return id;
  }
}

const ignored = () => {};

/** Storages have no common word for it. */
const isFull = ({ name, message }: Error) => /quota|storage ?full|\(507\)/i.test(`${name} ${message}`);

type Shared = {
  recordingId: string;
  userId: string;
  /** Of the film or sound; empty for a transcript alone. */
  extension: string;
  /** The recording's links so far, which stay until the new one is there. */
  earlier: { keys: string[]; end: () => Promise<unknown> };
};

/** The user's own bucket, or the workspace's. */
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
      // In a workspace's bucket only its service can delete, and that one never heard of these files.
      const remove = (key: string) => (orgId ? putObject(settings, key, '') : removeOnlineKey(settings, key));
      for (const key of begun) await remove(key).catch(ignored);
    },
    readUrl: (key, lifetime) => signedGetUrl(settings, key, Math.min(lifetime, SHARE_TTL_SECONDS)),
  };
}

/** The maker's, for those who have no bucket. */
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
      // A service that has one place for each recording would take the new files away with the earlier link.
      if (given.some((key) => earlier.keys.includes(key))) await earlier.end();
      keys = given;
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
  const storage = hasBucket ? bucketStorage(settings, shared) : hostedStorage(account, shared);
  return {
    ...storage,
    upload: (files, signal) =>
      storage.upload(files, signal).catch(async (error) => {
        // Where there is no room for both, the earlier one makes way.
        if (!shared.earlier.keys.length || !isFull(error)) throw error;
        await storage.discard();
        await shared.earlier.end();
        return storage.upload(files, signal);
      }),
  };
}
