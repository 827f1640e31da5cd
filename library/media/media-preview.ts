import type { Pictures } from '../../platform';

type ImagePreview = { status: 200; headers: Record<string, string>; body: Uint8Array };

const WIDEST = 2_048;
const JPEG_QUALITY = 82;

/** Returns the width of the preview that the address asks for, or 0 for none. */
export function previewMaxWidth(url: string | URL): number {
  const asked = Number(new URL(url).searchParams.get('max'));
  return Number.isFinite(asked) && asked > 0 ? Math.min(Math.round(asked), WIDEST) : 0;
}

function isPreviewableImage(path: string): boolean {
  return /\.(jpe?g|png|webp)$/i.test(path);
}

/**
 * Shrinks a picture to a width, but never enlarges it. Returns null if it can't be decoded, for example because it is
 * encrypted.
 */
export async function buildImagePreviewResponse(
  path: string,
  width: number,
  pictures: Pick<Pictures, 'fromFile'>,
): Promise<ImagePreview | null> {
  if (!width || !isPreviewableImage(path)) return null;
  try {
    const picture = await pictures.fromFile(path);
    if (picture.empty) return null;
    const shown = picture.size.width > width ? await picture.resize({ width }) : picture;
    const body = await shown.jpeg(JPEG_QUALITY);
    return { status: 200, headers: { 'Content-Type': 'image/jpeg', 'Content-Length': String(body.length) }, body };
  } catch {
    return null;
  }
}
