import { userError } from '../../core/user-error';
import type { Capture, Display, Picture, PlatformName, Size } from '../../platform';
import {
  emptyScreenshotMessage,
  listDesktopSources,
  pickCaptureStillSource,
  type StillPick,
  stillSourceTypes,
} from './capture-sources';

/** Takes still pictures of what is being recorded. */

export const noPictureError = () => userError('BLANK_FRAME', emptyScreenshotMessage(process.platform));

const LEAST_CONTRAST = 12;

/** The size of a display in its own pixels. */
export const stillSize = ({ bounds, scaleFactor }: Pick<Display, 'bounds' | 'scaleFactor'>): Size => ({
  width: Math.max(1, Math.round(bounds.width * (scaleFactor || 1))),
  height: Math.max(1, Math.round(bounds.height * (scaleFactor || 1))),
});

/**
 * Whether a picture has only one colour. Systems return such a picture instead of a screen that they refuse to show.
 */
export async function isBlankFrame(picture: Picture | null | undefined): Promise<boolean> {
  if (!picture || picture.empty || !picture.size.width || !picture.size.height) return true;
  const pixels = await picture.pixels();
  let [darkest, brightest] = [255, 0];
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0] = [pixels[at], pixels[at + 1], pixels[at + 2]];
    const luma = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    darkest = Math.min(darkest, luma);
    brightest = Math.max(brightest, luma);
    // A few words on a dark screen are enough.
    if (brightest - darkest >= LEAST_CONTRAST) return false;
  }
  return true;
}

type StillWish = {
  list: Capture['sources'];
  photograph: Capture['photograph'];
  platform: PlatformName;
  source: StillPick;
  size: Size;
};

export async function captureScreenStill({ list, photograph, platform, source, size }: StillWish): Promise<Picture> {
  const listed = await listDesktopSources(list, platform, { types: stillSourceTypes(source), thumbnailSize: size });
  if (listed.length === 0) throw userError('SCREEN_PERMISSION', 'Screen Recording permission is required.');
  const picked = pickCaptureStillSource(listed, source);
  const still = picked?.desktopAsks ? await photograph() : picked?.thumbnail;
  if (!still || (await isBlankFrame(still))) throw noPictureError();
  return still;
}
