import type { Sharp } from 'sharp';
import type { Picture, Pictures } from '../index';

/** Loaded at the first picture: its native part takes a while, and start-up needs none of it. */
const loadSharp = async () => (await import('sharp')).default;

const NOTHING: Picture = {
  empty: true,
  size: { width: 0, height: 0 },
  resize: async () => NOTHING,
  jpeg: async () => Buffer.alloc(0),
  png: async () => Buffer.alloc(0),
  pixels: async () => Buffer.alloc(0),
};

export async function pictureOf(read: Sharp): Promise<Picture> {
  const sharp = await loadSharp();
  const { data, info } = await read.toColourspace('srgb').raw().toBuffer({ resolveWithObject: true });
  const { width, height, channels } = info;
  const pixels = () => sharp(data, { raw: { width, height, channels } });
  return {
    empty: false,
    size: { width, height },
    // With one side given, the other follows from the shape of the picture.
    resize: ({ width: wide, height: high }) =>
      pictureOf(pixels().resize({ width: side(wide), height: side(high), fit: wide && high ? 'fill' : 'inside' })),
    jpeg: (quality) =>
      pixels()
        .flatten({ background: '#ffffff' })
        .jpeg({ quality: Math.min(100, Math.max(1, Math.round(quality))) })
        .toBuffer(),
    png: () => pixels().png().toBuffer(),
    pixels: () => pixels().ensureAlpha().raw().toBuffer(),
  };
}

const side = (length: number | undefined) => (length === undefined ? undefined : Math.max(1, Math.round(length)));

/** Pictures that have been decoded whole, so that a damaged file is known to be one from the start. */
export function createPictures(): Pictures {
  const read = async (source: string | Uint8Array) => {
    const sharp = await loadSharp();
    return pictureOf(sharp(source).autoOrient()).catch(() => NOTHING);
  };
  return { fromFile: read, fromBytes: read };
}
