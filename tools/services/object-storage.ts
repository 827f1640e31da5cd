/**
 * A small version of Tavlo's object storage. It follows Amazon's pages "Download and upload objects with presigned
 * URLs" and "Uploading objects". Only somebody who has a signed address can use it.
 */

import { createWriteStream, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { digest, randomToken, sign, signatureMatches } from './credentials';
import { type Answer, type Call, fileAnswer, Refusal, type Route } from './http';

const ADDRESS_LIFETIME_MS = 60 * 60 * 1000;
const LARGEST_PUT = 5 * 1024 ** 3;

/** Writes an upload to disk while it arrives. If it is interrupted, nothing is left. */
export async function receiveFile(call: Call, file: string): Promise<void> {
  const announced = Number(call.header('content-length') || Number.NaN);
  if (!Number.isFinite(announced)) throw new Refusal(411, 'Say how long the file is.');
  const arriving = `${file}.${randomToken(6)}.part`;
  try {
    await pipeline(call.request, createWriteStream(arriving, { mode: 0o600 }));
    renameSync(arriving, file);
  } finally {
    rmSync(arriving, { force: true });
  }
}

/** Stores uploaded files and creates signed addresses for them, like an object storage. */
export function createObjectStorage(folder: string, secret: string, address: () => string) {
  const objects = join(folder, 'objects');
  mkdirSync(objects, { recursive: true, mode: 0o700 });
  // Keys come from outside and contain slashes, but their digests are safe file names.
  const fileOf = (key: string) => join(objects, digest(key));

  /** Returns the file to which a signed address leads. Refuses the request if the signature isn't valid. */
  function signedFile(call: Call, action: 'put' | 'get'): string {
    const key = call.params.rest ?? '';
    const expires = call.url.searchParams.get('expires') ?? '';
    const signature = call.url.searchParams.get('signature') ?? '';
    const valid = signatureMatches(`${action}\n${key}\n${expires}`, signature, secret) && Number(expires) > Date.now();
    if (!valid) throw new Refusal(403, 'This address is not valid, or no longer.');
    return fileOf(key);
  }

  async function receive(call: Call): Promise<Answer> {
    const file = signedFile(call, 'put');
    if (Number(call.header('content-length')) > LARGEST_PUT) throw new Refusal(400, 'EntityTooLarge');
    await receiveFile(call, file);
    return { status: 200, json: {} };
  }

  function deliver(call: Call): Answer {
    const file = signedFile(call, 'get');
    if (!existsSync(file)) throw new Refusal(404, 'This file no longer exists.');
    const types: Record<string, string> = { mp4: 'video/mp4', webm: 'video/webm', txt: 'text/plain; charset=utf-8' };
    const type = types[(call.params.rest ?? '').split('.').at(-1) ?? ''] ?? 'application/octet-stream';
    return fileAnswer(call, file, { 'Content-Type': type, 'X-Content-Type-Options': 'nosniff' });
  }

  const routes: Route[] = [
    ['PUT', '/objects/*', receive],
    ['GET', '/objects/*', deliver],
  ];

  return {
    routes,
    sign(action: 'put' | 'get', key: string, lifetimeMs = ADDRESS_LIFETIME_MS): string {
      const expires = String(Date.now() + lifetimeMs);
      const signature = sign(`${action}\n${key}\n${expires}`, secret);
      const path = key.split('/').map(encodeURIComponent).join('/');
      return `${address()}/objects/${path}?${new URLSearchParams({ expires, signature })}`;
    },
    write: (key: string, content: Uint8Array) => writeFileSync(fileOf(key), content, { mode: 0o600 }),
    readText: (key: string) => (existsSync(fileOf(key)) ? readFileSync(fileOf(key), 'utf8') : ''),
    has: (key: string) => existsSync(fileOf(key)),
    remove: (key: string) => rmSync(fileOf(key), { force: true }),
  };
}

export type ObjectStorage = ReturnType<typeof createObjectStorage>;
