// make.mjs: writes a search model beside itself, in the same format as the real one. It only knows a few words, and
// which of them mean the same.
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

const MEANINGS = [
  'budget money cost costs price spend spending finance funds invoice pay payment expensive euros',
  'release launch ship shipping beta version deliver rollout publish',
  'hire hiring staff candidate candidates interview recruit colleague job',
  'design layout logo colour look picture drawing',
  'bug bugs crash error errors broken fault fix repair problem',
  'customer customers client clients buyer buyers',
  'flight trip travel hotel train journey ticket',
  'server servers database cloud hosting outage',
  'contract legal lawyer lawyers agreement sign signature',
  'party cake birthday celebration dinner',
].map((words) => words.split(' '));
const WIDTH = 768;
/** The program only keeps this many numbers of each embedding. */
const KEPT = 256;
const FLOAT = 1;
const INT8 = 3;
const INT64 = 7;

/** Returns numbers from -127 to 127 that look random, but are the same each time. */
function direction(seed) {
  const bytes = Array.from({ length: KEPT / 32 }, (_, i) => [...createHash('sha256').update(`${seed} ${i}`).digest()]);
  return bytes.flat().map((byte) => Math.max(-127, byte - 128));
}

const rows = new Map(['[UNK]', '<bos>', '<eos>'].map((token) => [token, new Int8Array(WIDTH)]));
for (const words of MEANINGS) {
  const meaning = direction(words[0]);
  for (const word of words) {
    const own = direction(`word ${word}`);
    rows.set(
      word,
      Int8Array.from({ length: WIDTH }, (_, i) => (i < KEPT ? 0.8 * meaning[i] + 0.2 * own[i] : 0)),
    );
  }
}

// --- The parts of the ONNX format that are needed here: protocol buffers, field by field ---

function varint(value) {
  const bytes = [];
  for (let rest = value; ; rest = Math.floor(rest / 128)) {
    if (rest < 128) return Buffer.from([...bytes, rest]);
    bytes.push((rest % 128) + 128);
  }
}
const number = (field, value) => Buffer.concat([varint(field * 8), varint(value)]);
const part = (field, ...content) => {
  const data = Buffer.concat(content.map((one) => Buffer.from(one)));
  return Buffer.concat([varint(field * 8 + 2), varint(data.length), data]);
};
const node = (kind, inputs, output) => part(1, ...inputs.map((name) => part(1, name)), part(2, output), part(4, kind));
const shaped = (field, name, type, shape) => {
  const sizes = shape.map((size) => part(1, typeof size === 'number' ? number(1, size) : part(2, size)));
  return part(field, part(1, name), part(2, part(1, number(1, type), part(2, ...sizes))));
};
const entry = (key, value) => part(13, part(1, key), part(2, value));

const table = Buffer.concat([...rows.values()].map((row) => Buffer.from(row.buffer)));
const scale = Buffer.from(new Float32Array([1 / 127]).buffer);
const weights = part(
  5,
  number(1, rows.size),
  number(1, WIDTH),
  number(2, INT8),
  part(8, 'table'),
  entry('location', 'model_quantized.onnx_data'),
  entry('offset', '0'),
  entry('length', String(table.length)),
  number(14, 1),
);
const model = Buffer.concat([
  number(1, 8),
  part(2, 'Tavlo'),
  part(
    7,
    node('Gather', ['table', 'input_ids'], 'rows'),
    node('DequantizeLinear', ['rows', 'scale'], 'last_hidden_state'),
    part(2, 'search'),
    weights,
    part(5, number(2, FLOAT), part(8, 'scale'), part(9, scale)),
    ...['input_ids', 'attention_mask'].map((name) => shaped(11, name, INT64, ['texts', 'tokens'])),
    ...['image', 'video', 'audio'].map((kind) => shaped(11, `${kind}_features`, FLOAT, [`${kind}s`, 512])),
    shaped(12, 'last_hidden_state', FLOAT, ['texts', 'tokens', WIDTH]),
  ),
  part(8, part(1, ''), number(2, 17)),
]);

const special = ['[UNK]', '<bos>', '<eos>'].map((content, id) => ({
  id,
  content,
  single_word: false,
  lstrip: false,
  rstrip: false,
  normalized: false,
  special: true,
}));
const around = (id) => ({ SpecialToken: { id, type_id: 0 } });
const tokenizer = {
  version: '1.0',
  truncation: null,
  padding: null,
  added_tokens: special,
  normalizer: { type: 'Lowercase' },
  pre_tokenizer: { type: 'Whitespace' },
  post_processor: {
    type: 'TemplateProcessing',
    single: [around('<bos>'), { Sequence: { id: 'A', type_id: 0 } }, around('<eos>')],
    pair: [],
    special_tokens: Object.fromEntries(
      special.slice(1).map(({ id, content }) => [content, { id: content, ids: [id], tokens: [content] }]),
    ),
  },
  decoder: null,
  model: {
    type: 'WordPiece',
    unk_token: '[UNK]',
    continuing_subword_prefix: '##',
    max_input_chars_per_word: 100,
    vocab: Object.fromEntries([...rows.keys()].map((word, id) => [word, id])),
  },
};

const files = {
  'model_quantized.onnx': model,
  'model_quantized.onnx_data': table,
  'tokenizer.json': JSON.stringify(tokenizer),
  'tokenizer_config.json': JSON.stringify({ bos_token: '<bos>', eos_token: '<eos>', unk_token: '[UNK]' }),
};
for (const [name, content] of Object.entries(files)) {
  writeFileSync(join(import.meta.dirname, name), content);
  const sha256 = createHash('sha256').update(content).digest('hex');
  console.log({ path: name, bytes: Buffer.byteLength(content), sha256 });
}
