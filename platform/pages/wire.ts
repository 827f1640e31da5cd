/**
 * How values are sent between a page and the main process: as JSON, with binary data after it. Values that JSON can't
 * represent, like `undefined`, are listed beside it with their place, so that no other value can be mistaken for them.
 */

type Path = (string | number)[];

/** Binary data is described by its length, a posted file by its ID, everything else by its name. */
type Special = [at: Path, what: number | 'undefined' | 'NaN' | 'Infinity' | '-Infinity' | { file: string }];

const WORDS = { undefined: undefined, NaN: Number.NaN, Infinity: Number.POSITIVE_INFINITY, '-Infinity': -Infinity };

const HEADER_BYTES = 4;
const text = { encoder: new TextEncoder(), decoder: new TextDecoder() };

/** Returns a string, or bytes if there is binary data in the value. `files` has the IDs of its posted files. */
export function encode(value: unknown, files?: Map<Blob, string>): string | Uint8Array<ArrayBuffer> {
  const specials: Special[] = [];
  const parts: Uint8Array[] = [];
  const path: Path = [];

  function note(what: Special[1]) {
    specials.push([[...path], what]);
    return null;
  }

  /** Returns the value as JSON can represent it. Only objects that contain something special are copied. */
  function plain(part: unknown): unknown {
    if (typeof part === 'number') return Number.isFinite(part) ? part : note(String(part) as 'NaN');
    if (part === undefined) return note('undefined');
    if (typeof part !== 'object' || part === null) return part;
    const bytes = bytesOf(part);
    if (bytes) {
      parts.push(bytes);
      return note(bytes.byteLength);
    }
    const file = files?.get(part as Blob);
    if (file) return note({ file });
    if (typeof (part as { toJSON?: unknown }).toJSON === 'function') return part;

    const fields = part as Record<string, unknown>;
    let changed: Record<string, unknown> | undefined;
    for (const key of Object.keys(part)) {
      const inner = fields[key];
      // A shortcut for what large answers mostly consist of.
      if (typeof inner === 'string' || typeof inner === 'boolean' || inner === null) continue;
      // A field that is `undefined` can be left out, but in a list it must keep its place.
      if (inner === undefined && !Array.isArray(part)) continue;
      path.push(key);
      const kept = plain(inner);
      path.pop();
      if (kept === inner) continue;
      changed ??= (Array.isArray(part) ? [...part] : { ...part }) as Record<string, unknown>;
      changed[key] = kept;
    }
    return changed ?? part;
  }

  const head = JSON.stringify([plain(value), ...specials]);
  if (parts.length === 0) return head;

  const headBytes = text.encoder.encode(head);
  const length = parts.reduce((sum, part) => sum + part.byteLength, HEADER_BYTES + headBytes.length);
  const frame = new Uint8Array(length);
  new DataView(frame.buffer).setUint32(0, headBytes.length);
  frame.set(headBytes, HEADER_BYTES);
  let at = HEADER_BYTES + headBytes.length;
  for (const part of parts) {
    frame.set(part, at);
    at += part.byteLength;
  }
  return frame;
}

/** Throws on anything that `encode` did not make. Bytes are views into `frame`, not copies. */
export function decode(frame: string | Uint8Array, fileOf?: (id: string) => unknown): unknown {
  let head = frame as string;
  let at = 0;
  if (typeof frame !== 'string') {
    const length = new DataView(frame.buffer, frame.byteOffset, frame.byteLength).getUint32(0);
    at = HEADER_BYTES + length;
    head = text.decoder.decode(frame.subarray(HEADER_BYTES, at));
  }
  const [value, ...specials] = parse(head) as [unknown, ...Special[]];
  const whole = { value };
  for (const [path, what] of specials) {
    let found: unknown;
    if (typeof what === 'number') {
      if (typeof frame === 'string' || at + what > frame.byteLength)
        throw new Error('A frame is shorter than it says.');
      found = frame.subarray(at, at + what);
      at += what;
    } else if (typeof what === 'string') found = WORDS[what];
    else found = fileOf?.(what.file);
    put(whole, ['value', ...path], found);
  }
  return whole.value;
}

/** Only replaces values that exist in the JSON, so that no path can lead into a prototype. */
function put(root: object, path: Path, value: unknown) {
  let holder: unknown = root;
  path.forEach((key, index) => {
    if (typeof holder !== 'object' || holder === null || !Object.hasOwn(holder, key)) {
      throw new Error('A frame names a place that it does not have.');
    }
    const fields = holder as Record<string | number, unknown>;
    if (index === path.length - 1) fields[key] = value;
    else holder = fields[key];
  });
}

/** Removes `__proto__` fields, because they would become prototypes as soon as the record is copied. */
function parse(json: string): unknown {
  // The name can also be written with escapes.
  if (!json.includes('__proto__') && !json.includes('\\u00')) return JSON.parse(json);
  return JSON.parse(json, (key, value) => (key === '__proto__' ? undefined : value));
}

function bytesOf(value: object): Uint8Array | null {
  if (value instanceof ArrayBuffer) return new Uint8Array(value);
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  return null;
}

/** Every file in a value, however deep. */
export function filesIn(value: unknown): Blob[] {
  if (typeof value !== 'object' || value === null || bytesOf(value)) return [];
  if (value instanceof Blob) return [value];
  return Object.values(value).flatMap(filesIn);
}
