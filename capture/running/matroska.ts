/**
 * Writes a Matroska file in pieces. An incomplete file plays up to its end, so a crash loses only what wasn't written
 * yet.
 */

export const PICTURE = 1;
export const SOUND = 2;

export type Block = { track: typeof PICTURE | typeof SOUND; atMs: number; isKey: boolean; data: Uint8Array };

export const H264 = 'V_MPEG4/ISO/AVC';

export type PictureTrack = { codec: string; config: Uint8Array | null; width: number; height: number };

/** Element ids, under their names in the Matroska format. */
const ID = {
  EBML: 0x1a45dfa3,
  DocType: 0x4282,
  DocTypeVersion: 0x4287,
  DocTypeReadVersion: 0x4285,
  Segment: 0x18538067,
  Info: 0x1549a966,
  TimestampScale: 0x2ad7b1,
  MuxingApp: 0x4d80,
  WritingApp: 0x5741,
  Tracks: 0x1654ae6b,
  TrackEntry: 0xae,
  TrackNumber: 0xd7,
  TrackUID: 0x73c5,
  TrackType: 0x83,
  FlagLacing: 0x9c,
  CodecID: 0x86,
  CodecPrivate: 0x63a2,
  CodecDelay: 0x56aa,
  SeekPreRoll: 0x56bb,
  Video: 0xe0,
  PixelWidth: 0xb0,
  PixelHeight: 0xba,
  Audio: 0xe1,
  SamplingFrequency: 0xb5,
  Channels: 0x9f,
  Cluster: 0x1f43b675,
  Timestamp: 0xe7,
  SimpleBlock: 0xa3,
} as const;

const MS_IN_NS = 1_000_000;
const OPUS_RATE = 48_000;
/** How long an Opus decoder that starts in the middle needs until its output is correct. */
const OPUS_SETTLES_MS = 80;
/** Blocks store their time within a piece in 16 bits, which limits how long a piece can be. */
const LONGEST_PIECE_MS = 30_000;
const LENGTH_UNKNOWN = Uint8Array.of(1, 255, 255, 255, 255, 255, 255, 255);

const bigEndian = (value: number, bytes: number) =>
  Uint8Array.from({ length: bytes }, (_, index) => Math.floor(value / 256 ** (bytes - 1 - index)) % 256);

function bytesOf(content: Uint8Array | number | string): Uint8Array {
  if (typeof content === 'string') return new TextEncoder().encode(content);
  if (typeof content === 'number') return bigEndian(content, 8);
  return content;
}

function joined(parts: Uint8Array[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    whole.set(part, at);
    at += part.length;
  }
  return whole;
}

const idBytes = (name: keyof typeof ID) => bigEndian(ID[name], Math.ceil(Math.log2(ID[name]) / 8));

function element(name: keyof typeof ID, ...contents: (Uint8Array | number | string)[]): Uint8Array {
  const content = joined(contents.map(bytesOf));
  // Adding 2 ** 28 marks the length as one of four bytes.
  return joined([idBytes(name), bigEndian(2 ** 28 + content.length, 4), content]);
}

function float(value: number): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setFloat64(0, value);
  return bytes;
}

const track = (number: number, codec: string, ...more: Uint8Array[]) =>
  element(
    'TrackEntry',
    element('TrackNumber', number),
    element('TrackUID', number),
    element('TrackType', number), // Matroska also uses 1 for video and 2 for audio
    element('FlagLacing', 0),
    element('CodecID', codec),
    ...more,
  );

const pictureTrack = ({ codec, config, width, height }: PictureTrack) =>
  track(
    PICTURE,
    codec,
    ...(config ? [element('CodecPrivate', config)] : []),
    element('Video', element('PixelWidth', width), element('PixelHeight', height)),
  );

/**
 * Returns the head of a file with sound in stereo Opus, and with a picture track if one is given. `opusHead` is the
 * encoder's description of the sound.
 */
export function matroskaHead(picture: PictureTrack | null, opusHead: Uint8Array): Uint8Array {
  const { buffer, byteOffset } = opusHead;
  const samplesBeforeStart = new DataView(buffer, byteOffset).getUint16(10, true);
  // WebM, a subset of Matroska, doesn't allow H.264.
  const kind = picture?.codec === H264 ? 'matroska' : 'webm';
  return joined([
    element('EBML', element('DocType', kind), element('DocTypeVersion', 4), element('DocTypeReadVersion', 2)),
    idBytes('Segment'),
    LENGTH_UNKNOWN,
    element('Info', element('TimestampScale', MS_IN_NS), element('MuxingApp', 'Tavlo'), element('WritingApp', 'Tavlo')),
    element(
      'Tracks',
      ...(picture ? [pictureTrack(picture)] : []),
      track(
        SOUND,
        'A_OPUS',
        element('CodecPrivate', opusHead),
        element('CodecDelay', Math.round((samplesBeforeStart / OPUS_RATE) * 1000 * MS_IN_NS)),
        element('SeekPreRoll', OPUS_SETTLES_MS * MS_IN_NS),
        element('Audio', element('SamplingFrequency', float(OPUS_RATE)), element('Channels', 2)),
      ),
    ),
  ]);
}

/** Packs the blocks into pieces, in order. */
export function matroskaPieces(blocks: Block[]): Uint8Array[] {
  const endMs = (blocks[0]?.atMs ?? 0) + LONGEST_PIECE_MS;
  const next = blocks.findIndex(({ atMs }) => atMs > endMs);
  if (next < 0) return [matroskaPiece(blocks)];
  return [matroskaPiece(blocks.slice(0, next)), ...matroskaPieces(blocks.slice(next))];
}

function matroskaPiece(blocks: Block[]): Uint8Array {
  const startMs = Math.max(0, Math.round(blocks[0]?.atMs ?? 0));
  const written = blocks.map(({ track, atMs, isKey, data }) => {
    const head = Uint8Array.of(0x80 + track, 0, 0, isKey ? 0x80 : 0);
    new DataView(head.buffer).setInt16(1, Math.round(atMs) - startMs);
    return element('SimpleBlock', head, data);
  });
  return element('Cluster', element('Timestamp', startMs), ...written);
}

/** Removes the pictures from a piece. The head of a file has none and stays as it is. */
export function soundOf(piece: Uint8Array): Uint8Array {
  if (piece[0] !== ID.Cluster >> 24) return piece;
  const view = new DataView(piece.buffer, piece.byteOffset);
  const kept: Uint8Array[] = [];
  // In these pieces, element ids have one byte and lengths have four.
  for (let at = 8, end = at; at < piece.length; at = end) {
    end = at + 5 + view.getUint32(at + 1) - 2 ** 28;
    if (piece[at] !== ID.SimpleBlock || piece[at + 5] === 0x80 + SOUND) kept.push(piece.subarray(at, end));
  }
  return element('Cluster', ...kept);
}
