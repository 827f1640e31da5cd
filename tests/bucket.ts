/**
 * A small S3-compatible storage for tests. It follows Amazon's API reference for S3: "HeadBucket", "CreateBucket",
 * "PutObject", "GetObject", "DeleteObject", the operations for multipart uploads, and "Error responses".
 */

import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

type Stored = { body: Buffer; type: string };

const REGION = 'us-east-1';

/**
 * Starts an S3-compatible storage in memory. `accessKey` may do everything; the key `objects-only` may only read and
 * write objects. `uploadRequests` lists the requests that carried the bytes of an object.
 */
export async function startBucket(accessKey = 'access-key', room = Number.POSITIVE_INFINITY) {
  const buckets = new Map<string, Map<string, Stored>>();
  const uploads = new Map<string, Map<number, Buffer>>();
  const uploadRequests: { key: string; length: string | undefined }[] = [];
  let isAway = false;
  let lostUploads = 0;

  type Answer = { status: number; body?: string | Buffer; type?: string; region?: string };
  const refusal = (status: number, code: string): Answer => ({
    status,
    body: `<?xml version="1.0"?><Error><Code>${code}</Code><Message>${code}</Message></Error>`,
  });

  async function answer(request: IncomingMessage): Promise<Answer> {
    const url = new URL(request.url ?? '/', 'http://bucket');
    const [, name = '', ...rest] = decodeURIComponent(url.pathname).split('/');
    const key = rest.join('/');
    const credential = `${request.headers.authorization ?? ''}${url.searchParams.get('X-Amz-Credential') ?? ''}`;
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    const body = Buffer.concat(pieces);
    const isWhole = credential.includes(`${accessKey}/`);
    if (!isWhole && !credential.includes('objects-only/')) return refusal(403, 'InvalidAccessKeyId');
    const [, region = REGION] = /\/\d{8}\/([^/]+)\/s3\//.exec(credential) ?? [];
    if (region !== REGION) return { ...refusal(400, 'AuthorizationHeaderMalformed'), region: REGION };

    const objects = buckets.get(name);
    // A missing bucket is reported to both keys, but only `accessKey` may see or create one.
    if (!key && !isWhole && (objects || request.method === 'PUT')) return refusal(403, 'AccessDenied');
    if (!key && request.method === 'PUT') {
      if (objects) return refusal(409, 'BucketAlreadyOwnedByYou');
      buckets.set(name, new Map());
      return { status: 200 };
    }
    if (!objects) return refusal(404, 'NoSuchBucket');
    const uploadId = url.searchParams.get('uploadId');
    const parts = uploadId === null ? undefined : uploads.get(uploadId);
    switch (request.method) {
      case 'HEAD':
        return { status: 200 };
      case 'POST': {
        if (url.searchParams.has('uploads')) {
          const id = `upload-${uploads.size}`;
          uploads.set(id, new Map());
          const result = `<Bucket>${name}</Bucket><Key>${key}</Key><UploadId>${id}</UploadId>`;
          return { status: 200, body: `<InitiateMultipartUploadResult>${result}</InitiateMultipartUploadResult>` };
        }
        const inOrder = [...(parts ?? [])].sort(([a], [b]) => a - b).map(([, part]) => part);
        objects.set(key, { body: Buffer.concat(inOrder), type: 'video/mp4' });
        return {
          status: 200,
          body: `<CompleteMultipartUploadResult><Key>${key}</Key></CompleteMultipartUploadResult>`,
        };
      }
      case 'PUT':
        uploadRequests.push({ key, length: request.headers['content-length'] });
        if ([...objects.values()].reduce((sum, stored) => sum + stored.body.length, body.length) > room) {
          return refusal(403, 'QuotaExceeded');
        }
        if (parts) parts.set(Number(url.searchParams.get('partNumber')), body);
        else objects.set(key, { body, type: request.headers['content-type'] ?? '' });
        return { status: 200 };
      case 'DELETE':
        objects.delete(key);
        return { status: 204 };
      default:
        return objects.has(key) ? { status: 200, ...objects.get(key) } : refusal(404, 'NoSuchKey');
    }
  }

  const server = createServer((request, response) => {
    if (isAway && request.method !== 'HEAD') {
      lostUploads += 1;
      return response.destroy();
    }
    answer(request).then(
      ({ status, body, type = 'application/xml', region }) =>
        response
          .writeHead(status, { 'content-type': type, etag: '"etag"', ...(region && { 'x-amz-bucket-region': region }) })
          .end(body),
      () => response.destroy(),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    buckets,
    uploadRequests,
    lostUploads: () => lostUploads,
    /** Simulates a short network failure. `HEAD` requests still succeed, so a quick check doesn't notice it. */
    setAway(away: boolean) {
      isAway = away;
      if (away) server.closeAllConnections();
    },
    stop: () => {
      server.closeAllConnections();
      return new Promise((resolve) => server.close(resolve));
    },
  };
}
