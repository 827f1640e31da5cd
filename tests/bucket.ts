import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';

type Stored = { body: Buffer; type: string };

/** An S3-compatible storage in memory, for one access key. Counts the requests that carried object bytes. */
export async function startBucket(accessKey = 'access-key', room = Number.POSITIVE_INFINITY) {
  const buckets = new Map<string, Map<string, Stored>>();
  const uploads = new Map<string, Map<number, Buffer>>();
  const uploadRequests: { key: string; length: string | undefined }[] = [];

  const refusal = (status: number, code: string) => ({
    status,
    body: `<?xml version="1.0"?><Error><Code>${code}</Code><Message>${code}</Message></Error>`,
  });

  async function answer(request: IncomingMessage): Promise<{ status: number; body?: string | Buffer; type?: string }> {
    const url = new URL(request.url ?? '/', 'http://bucket');
    const [, name = '', ...rest] = decodeURIComponent(url.pathname).split('/');
    const key = rest.join('/');
    const credential = `${request.headers.authorization ?? ''}${url.searchParams.get('X-Amz-Credential') ?? ''}`;
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    const body = Buffer.concat(pieces);
    if (!credential.includes(`${accessKey}/`)) return refusal(403, 'InvalidAccessKeyId');

    const objects = buckets.get(name);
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
    answer(request).then(
      ({ status, body, type = 'application/xml' }) =>
        response.writeHead(status, { 'content-type': type, etag: '"etag"' }).end(body),
      () => response.destroy(),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    buckets,
    uploadRequests,
    stop: () => {
      server.closeAllConnections();
      return new Promise((resolve) => server.close(resolve));
    },
  };
}
