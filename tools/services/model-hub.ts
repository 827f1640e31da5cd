/**
 * A small version of the hub that provides the models. It follows the hub's pages "Hub API Endpoints" ("Resolve a
 * file") and "Hub Rate limits", and what the hub's own client reads. Like the real one, it doesn't serve large files
 * itself: it reports their size and digest, and redirects to a storage whose addresses expire.
 */

import { createHash } from 'node:crypto';
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { checkoutFolder } from '../../core/folders';
import { randomToken } from './credentials';
import { type Answer, type Call, fileAnswer, Refusal, type Route } from './http';

/** The files of the real hubs for tools and models, as far as there is a small replacement for them. */
const FILES: Record<string, string> = {
  'speechModels/ggml-test.en.bin': 'tests/models/speech/ggml-test.en.bin',
  'textModels/test-notes.gguf': 'tests/models/notes/test-notes.gguf',
  ...Object.fromEntries(
    ['model_quantized.onnx', 'model_quantized.onnx_data', 'tokenizer.json', 'tokenizer_config.json'].map((name) => [
      `searchModel/${name}`,
      `tests/models/search/${name}`,
    ]),
  ),
};

const ADDRESS_LIFETIME_MS = 60 * 60_000;

export function modelHubRoutes(): Route[] {
  const given = new Map<string, { file: string; until: number }>();

  function resolve({ params }: Call): Answer {
    const file = join(checkoutFolder, FILES[params.rest ?? ''] ?? '-');
    if (!existsSync(file)) throw new Refusal(404, 'Entry not found');
    const ticket = randomToken();
    given.set(ticket, { file, until: Date.now() + ADDRESS_LIFETIME_MS });
    const digest = createHash('sha256').update(readFileSync(file)).digest('hex');
    const linked = { 'X-Linked-Size': String(statSync(file).size), 'X-Linked-ETag': `"${digest}"` };
    return { status: 302, headers: { ...linked, Location: `/stored/${ticket}` } };
  }

  function deliver(call: Call): Answer {
    const { file, until } = given.get(call.params.ticket ?? '') ?? { file: '', until: 0 };
    if (until < Date.now()) throw new Refusal(403, 'Access denied');
    const { size } = statSync(file);
    const from = Number(/^bytes=(\d+)-/.exec(call.header('range'))?.[1] ?? 0);
    if (from >= size) return { status: 416, headers: { 'Content-Range': `bytes */${size}` } };
    return fileAnswer(call, file, { 'Content-Type': 'application/octet-stream' });
  }

  return [
    ['GET', '/stored/:ticket', deliver],
    ['GET', '/*', resolve],
  ];
}
