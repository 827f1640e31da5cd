/** The part of a file that a `Range` header asks for. `start` and `end` are inclusive. */
type ByteRange = 'none' | 'unsatisfiable' | { start: number; end: number; length: number };

export type MediaRequest = {
  url: string | URL;
  headers?: Record<string, string | undefined>;
  /** Aborted when the page stops listening. */
  signal?: AbortSignal;
};

/**
 * A media response without its body, which has the bytes from `start` to `end` inclusive. If `end` is -1, there are
 * none.
 */
export type RangeSpec = {
  status: 200 | 206 | 416;
  headers: Record<string, string>;
  start: number;
  end: number;
  size: number;
};

function parseByteRange(header: string | null | undefined, size: number): ByteRange {
  const total = size > 0 ? Math.floor(size) : 0;
  const asked = header?.trim();
  if (!asked) return 'none';
  const [, first, last] = /^bytes=(\d*)-(\d*)$/i.exec(asked) ?? [];
  if (total === 0 || first === undefined || last === undefined || (!first && !last)) return 'unsatisfiable';
  // Without a start, the number is a length counted from the end of the file.
  const start = first ? Number(first) : Math.max(0, total - Number(last));
  const end = first && last ? Math.min(Number(last), total - 1) : total - 1;
  return start >= total || end < start ? 'unsatisfiable' : { start, end, length: end - start + 1 };
}

export function buildRangeSpec({ headers = {} }: Pick<MediaRequest, 'headers'>, size: number, type: string): RangeSpec {
  const name = Object.keys(headers).find((header) => header.toLowerCase() === 'range');
  const range = parseByteRange(name && headers[name], size);
  const common = { 'Accept-Ranges': 'bytes', 'Content-Type': type };
  if (range === 'none') {
    return { status: 200, headers: { ...common, 'Content-Length': String(size) }, start: 0, end: size - 1, size };
  }
  if (range === 'unsatisfiable') {
    const answer = { ...common, 'Content-Range': `bytes */${size}`, 'Content-Length': '0' };
    return { status: 416, headers: answer, start: 0, end: -1, size };
  }
  const { start, end, length } = range;
  const part = { ...common, 'Content-Length': String(length), 'Content-Range': `bytes ${start}-${end}/${size}` };
  return { status: 206, headers: part, start, end, size };
}
