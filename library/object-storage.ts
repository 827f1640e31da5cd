import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { S3Client } from '@aws-sdk/client-s3';
import type { AccountApi, StoragePresignRequest } from '../account/api';
import { putToAddress, type UploadBody } from '../account/put-to-address';
import type { Settings } from '../core/settings-values';
import { isCertificateError, userError } from '../core/user-error';
import { contentType } from './folders';

/**
 * The online bucket, which is only for share links. It is the user's own, or the workspace's, for which the account
 * service signs addresses. Recordings themselves stay in the library.
 */

export type OwnBucketSettings = Pick<Settings, 's3Endpoint' | 's3Region' | 's3Bucket' | 's3AccessKey' | 's3Secret'>;
type BucketSettings = OwnBucketSettings & Pick<Settings, 'workspaceS3Connected' | 'activeWorkspaceOrgId'>;

/** Where a file was stored: in the library, with its path, or online. */
export type StoredObject = { key: string; path?: string; mode: 'local' | 'online'; bucket?: string };

type AccountClient = Partial<Pick<AccountApi, 'requestOrgStoragePresign'>>;

/** The longest time for which a signed address can be valid. */
export const SHARE_TTL_SECONDS = 7 * 24 * 60 * 60;

const CONNECT_LIMIT_MS = 10_000;
const STANDSTILL_MS = 120_000;
/** The time limit for requests without a file. Deleting a recording waits for them. */
const ANSWERS_WITHIN_MS = 15_000;
/**
 * Larger files are uploaded in parts of this size. A failed part can be sent again, and no bucket accepts 5 GB at once.
 */
const PART_BYTES = 16 * 1024 * 1024;
const PARTS_AT_ONCE = 3;
/**
 * With the pauses in between, the network may be away for half a minute. The client's usual three attempts are over
 * within a moment.
 */
const ATTEMPTS_FOR_FILES = 12;
const WORKSPACE_KEYS = 'orgs/';
const TRIED_KEY = 'users/test/shares/test.txt';

let account: AccountClient | null = null;

export function setAccountApi(client: AccountClient | null): void {
  account = client;
}

async function makeClient(settings: OwnBucketSettings, isForFiles: boolean): Promise<S3Client> {
  const { S3Client } = await import('@aws-sdk/client-s3');
  return new S3Client({
    region: settings.s3Region || 'us-east-1',
    ...(settings.s3Endpoint ? { endpoint: settings.s3Endpoint } : {}),
    forcePathStyle: true,
    credentials: { accessKeyId: settings.s3AccessKey || '', secretAccessKey: settings.s3Secret || '' },
    ...(isForFiles && { maxAttempts: ATTEMPTS_FOR_FILES }),
    requestHandler: {
      connectionTimeout: CONNECT_LIMIT_MS,
      socketTimeout: isForFiles ? STANDSTILL_MS : ANSWERS_WITHIN_MS,
    },
    // Many buckets of other providers refuse the checksums that the client adds by default.
    requestChecksumCalculation: 'WHEN_REQUIRED',
    responseChecksumValidation: 'WHEN_REQUIRED',
  });
}

async function withClient<Result>(
  settings: OwnBucketSettings,
  work: (client: S3Client) => Promise<Result>,
  isForFiles = false,
) {
  const client = await makeClient(settings, isForFiles);
  try {
    return await work(client);
  } catch (error) {
    const { $metadata } = error as Refused;
    if (!$metadata || $metadata.httpStatusCode) throw error;
    const sentence = isCertificateError(error)
      ? "The bucket's certificate is not trusted."
      : 'The bucket could not be reached. Check your connection and its address, and try again.';
    throw userError('BUCKET_UNREACHABLE', sentence, error);
  } finally {
    client.destroy();
  }
}

const ownBucket = ({ s3Bucket, s3AccessKey, s3Secret }: OwnBucketSettings) =>
  Boolean(s3Bucket && s3AccessKey && s3Secret);

/** Whether to use the workspace's bucket, which is for users without one of their own. */
export function usesWorkspacePresign(settings: BucketSettings): boolean {
  return Boolean(settings.workspaceS3Connected && settings.activeWorkspaceOrgId) && !ownBucket(settings);
}

function onlineConfigured(settings: BucketSettings): boolean {
  return ownBucket(settings) || usesWorkspacePresign(settings);
}

function requireOnline(settings: BucketSettings) {
  if (onlineConfigured(settings)) return;
  throw userError('NO_ONLINE_BUCKET', 'Configure an online bucket in Settings before creating share links.');
}

function presign(settings: BucketSettings, request: StoragePresignRequest) {
  if (account?.requestOrgStoragePresign) {
    return account.requestOrgStoragePresign(settings.activeWorkspaceOrgId ?? '', request);
  }
  const what = request.action === 'put' ? 'Cloud upload' : 'Cloud download';
  const sentence = `${what} is not available. Sign in again, or set your own bucket keys in Settings.`;
  throw userError('CLOUD_UNAVAILABLE', sentence);
}

type Refused = { $metadata?: { httpStatusCode?: number }; $response?: { headers?: Record<string, string> } };

/**
 * Creates the bucket if it doesn't exist. Returns false if the key can't see buckets: many may only read and write
 * objects.
 */
async function ensureBucket(client: S3Client, Bucket: string): Promise<boolean> {
  const { CreateBucketCommand, HeadBucketCommand } = await import('@aws-sdk/client-s3');
  try {
    await client.send(new HeadBucketCommand({ Bucket }));
    return true;
  } catch (error) {
    const { $metadata, $response } = error as Refused;
    const status = $metadata?.httpStatusCode;
    if (status === 403) return false;
    const region = $response?.headers?.['x-amz-bucket-region'];
    if (region && (status === 301 || status === 400)) {
      const sentence = `The bucket "${Bucket}" lies in the region ${region}. Enter that region for it.`;
      throw userError('OTHER_REGION', sentence, error);
    }
    // Don't create a bucket after other errors: Amazon would accept that for an existing one, and reset its
    // permissions.
    if (status !== 404) throw error;
  }
  await client.send(new CreateBucketCommand({ Bucket })).catch((error: Error) => {
    // Another upload has just created it.
    if (error.name !== 'BucketAlreadyOwnedByYou') throw error;
  });
  return true;
}

/** Checks whether the settings of the user's own bucket work. */
export async function testOnline(settings: OwnBucketSettings): Promise<true> {
  if (!ownBucket(settings)) {
    throw userError('BUCKET_INCOMPLETE', 'Bucket name, access key, and secret are required.');
  }
  const isSeen = await withClient(settings, (client) => ensureBucket(client, settings.s3Bucket));
  if (isSeen) return true;
  // A wrong key is refused like one that may not see the bucket. Only an upload shows the difference.
  await putOwnObject(settings, TRIED_KEY, '', 'text/plain');
  // Not every key may delete objects.
  await removeOnlineKey(settings, TRIED_KEY).catch((error) => console.warn('tavlo: the test of a bucket', error));
  return true;
}

async function putOwnObject(
  settings: OwnBucketSettings,
  key: string,
  body: UploadBody,
  type: string,
  signal?: AbortSignal,
): Promise<void> {
  await withClient(settings, (client) => ensureBucket(client, settings.s3Bucket));
  const send = async (client: S3Client) => {
    const isFile = typeof body === 'object' && 'path' in body;
    const to = { Bucket: settings.s3Bucket, Key: key, ContentType: type };
    if (!isFile || body.size <= PART_BYTES) {
      const { PutObjectCommand } = await import('@aws-sdk/client-s3');
      const whole = new PutObjectCommand({ ...to, Body: isFile ? await readFile(body.path) : body });
      // Without the signal, the object could still arrive after a cancelled share was deleted.
      return client.send(whole, { abortSignal: signal });
    }
    const { Upload } = await import('@aws-sdk/lib-storage');
    const params = { ...to, Body: createReadStream(body.path) };
    const upload = new Upload({ client, params, partSize: PART_BYTES, queueSize: PARTS_AT_ONCE });
    const stop = () => void upload.abort();
    signal?.addEventListener('abort', stop);
    // Don't abort from here on: the object could still arrive after a cancelled share was deleted.
    client.middlewareStack.add(
      (next, { commandName }) =>
        (args) => {
          if (commandName === 'CompleteMultipartUploadCommand') signal?.removeEventListener('abort', stop);
          return next(args);
        },
      { step: 'initialize' },
    );
    return upload.done().finally(() => signal?.removeEventListener('abort', stop));
  };
  signal?.throwIfAborted();
  try {
    await withClient(settings, send, true);
  } catch (error) {
    throw signal?.aborted ? signal.reason : error;
  }
}

/** Uploads an object. A file is read while it is being sent, so it can have any size. */
export async function putObject(
  settings: BucketSettings,
  key: string,
  body: UploadBody,
  type = contentType(key),
  signal?: AbortSignal,
): Promise<StoredObject> {
  requireOnline(settings);
  if (usesWorkspacePresign(settings)) {
    const { url, bucket } = await presign(settings, { action: 'put', key, contentType: type });
    const status = await putToAddress(url, body, type, signal);
    if (status < 200 || status > 299) throw userError('CLOUD_UPLOAD_FAILED', `Cloud upload failed (${status}).`);
    return { key, mode: 'online', bucket };
  }
  await putOwnObject(settings, key, body, type, signal);
  return { key, mode: 'online' };
}

/**
 * Returns an address from which anybody can read the object. For a workspace's bucket, the account service decides how
 * long it is valid.
 */
export async function signedGetUrl(
  settings: BucketSettings,
  key: string,
  lifetimeSeconds = SHARE_TTL_SECONDS,
): Promise<string> {
  requireOnline(settings);
  if (!key) throw userError('NO_OBJECT_KEY', 'Missing object key.');
  if (usesWorkspacePresign(settings)) return (await presign(settings, { action: 'get', key })).url;
  return signedOwnUrl(settings, key, lifetimeSeconds);
}

/** Signs the address on this computer, without a request. */
export function signedOwnUrl(settings: OwnBucketSettings, key: string, lifetimeSeconds: number): Promise<string> {
  return withClient(settings, async (client) => {
    const [{ GetObjectCommand }, { getSignedUrl }] = await Promise.all([
      import('@aws-sdk/client-s3'),
      import('@aws-sdk/s3-request-presigner'),
    ]);
    const command = new GetObjectCommand({ Bucket: settings.s3Bucket, Key: key });
    return getSignedUrl(client, command, { expiresIn: lifetimeSeconds });
  });
}

/**
 * Deletes an object in the user's own bucket, if it still exists. Objects in a workspace's bucket can only be deleted
 * by the account service.
 */
export async function removeOnlineKey(settings: OwnBucketSettings, key: string | null | undefined): Promise<void> {
  if (!key || !settings.s3Bucket || key.startsWith(WORKSPACE_KEYS)) return;
  const { DeleteObjectCommand } = await import('@aws-sdk/client-s3');
  try {
    await withClient(settings, (client) =>
      client.send(new DeleteObjectCommand({ Bucket: settings.s3Bucket, Key: key })),
    );
  } catch (error) {
    const status = (error as { $metadata?: { httpStatusCode?: number } }).$metadata?.httpStatusCode;
    if (status !== 404) throw error;
  }
}

/** The beginning of a user's object keys in a workspace's bucket. */
function orgUserPrefix(orgId: string, userId: string): string {
  return `${WORKSPACE_KEYS}${orgId}/u/${userId}/`;
}

export function scopedShareKeys(orgId: string, userId: string, recordingId: string, extension: string) {
  const folder = `${orgUserPrefix(orgId, userId)}shares/${recordingId}`;
  return { videoKey: `${folder}/video.${extension}`, transcriptKey: `${folder}/transcript.txt` };
}
