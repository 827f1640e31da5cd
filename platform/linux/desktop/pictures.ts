import type { Sharp } from 'sharp';
import type { Picture, Pictures, Size } from '../../index';

/** Loaded with the first picture, because its native part takes a while and isn't needed at startup. */
const loadSharp = async () => (await import('sharp')).default;

const NOTHING: Picture = {
  empty: true,
  size: { width: 0, height: 0 },
  resize: async () => NOTHING,
  jpeg: async () => Buffer.alloc(0),
  png: async () => Buffer.alloc(0),
  pixels: async () => Buffer.alloc(0),
};

/**
 * A picture that is only decoded when it is written. It gets its final size in the same step, so it is never completely
 * in memory. Even a small file can contain a picture of a gigabyte.
 */
export function pictureOf(source: Sharp, size: Size): Picture {
  const read = () => source.clone().toColourspace('srgb');
  return {
    empty: false,
    size,
    async resize(wanted) {
      const to = sizeWithin(size, wanted);
      return pictureOf(source.clone().resize({ ...to, fit: 'fill' }), to);
    },
    jpeg: (quality) =>
      read()
        .flatten({ background: '#ffffff' })
        .jpeg({ quality: Math.min(100, Math.max(1, Math.round(quality))) })
        .toBuffer(),
    png: () => read().png().toBuffer(),
    pixels: () => read().ensureAlpha().raw().toBuffer(),
  };
}

/** If only one side is given, the other one keeps the proportions of the picture. */
function sizeWithin({ width, height }: Size, wanted: Partial<Size>): Size {
  const wide = wanted.width ?? ((wanted.height ?? height) / height) * width;
  const high = wanted.height ?? (wide / width) * height;
  return { width: Math.max(1, Math.round(wide)), height: Math.max(1, Math.round(high)) };
}

export function createPictures(): Pictures {
  async function read(file: string | Uint8Array): Promise<Picture> {
    const sharp = await loadSharp();
    const source = sharp(file).autoOrient();
    return source.metadata().then(
      ({ autoOrient }) => pictureOf(source, autoOrient),
      () => NOTHING,
    );
  }
  return { fromFile: read, fromBytes: read };
}
