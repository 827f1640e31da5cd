import { rgba } from '../desktop/status-notifier';

const SIZES = [32, 64, 128];

/** Converts an icon file to the format of window managers: for each size its width, height and ARGB pixels. */
export async function loadWindowIcon(path: string): Promise<Buffer | null> {
  const { default: sharp } = await import('sharp');
  try {
    const pictures = SIZES.map(async (size) => {
      const pixels = await rgba(sharp(path), size);
      const words = Buffer.alloc(8 + pixels.length);
      words.writeUInt32LE(size, 0);
      words.writeUInt32LE(size, 4);
      for (let at = 0; at < pixels.length; at += 4) {
        const [red = 0, green = 0, blue = 0, alpha = 0] = pixels.subarray(at, at + 4);
        words.set([blue, green, red, alpha], 8 + at);
      }
      return words;
    });
    return Buffer.concat(await Promise.all(pictures));
  } catch {
    return null;
  }
}
