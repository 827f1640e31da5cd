import { createReadStream } from 'node:fs';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { userError } from '../core/user-error';

/** Bytes in memory, or a file that is read while it is sent. */
export type UploadBody = Uint8Array | string | { path: string; size: number };

/** An upload may take hours, but not stand still. */
const STANDSTILL_MS = 120_000;

/**
 * Sends the whole body in one PUT and answers the status. `fetch` would send a stream in chunks of unknown number,
 * which object storages refuse; they want the length first.
 */
export async function putToAddress(address: string, body: UploadBody, contentType: string): Promise<number> {
  const url = new URL(address);
  const content = typeof body === 'string' ? Buffer.from(body) : body;
  const inMemory = content instanceof Uint8Array;
  const length = inMemory ? content.byteLength : content.size;
  // A file that grows meanwhile must not send more than was announced; `end` counts the last byte.
  const source =
    inMemory || length === 0
      ? Readable.from(inMemory && length ? [content] : [])
      : createReadStream(content.path, { end: length - 1 });

  const request = (url.protocol === 'https:' ? httpsRequest : httpRequest)(url, {
    method: 'PUT',
    headers: { 'Content-Type': contentType, 'Content-Length': length },
  });
  const answered = new Promise<IncomingMessage>((resolve, reject) => {
    request.on('response', resolve);
    request.on('error', (cause) =>
      reject(userError('UPLOAD_FAILED', 'The upload did not get through. Check your connection and try again.', cause)),
    );
    request.setTimeout(STANDSTILL_MS, () => request.destroy(new Error('The upload stood still for too long.')));
  });
  pipeline(source, request).catch((error) => request.destroy(error));
  const response = await answered;
  response.on('error', () => {});
  response.resume();
  // A storage that refuses says so early: the rest of the file need not travel.
  if (!request.writableFinished) request.destroy();
  return response.statusCode ?? 0;
}
