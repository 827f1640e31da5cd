import type { DrawingContext } from './annotations';

/** Diameter of the round logo in an exported video, as a fraction of the frame's shorter side. */
const OF_SHORTER_SIDE = 0.16;

const sprites = new Map<number, OffscreenCanvas>();
let loading: Promise<HTMLImageElement> | undefined;
let logo: HTMLImageElement | undefined;

/** Draws the round logo with its shadow. The result is cached for each size, because every frame needs it. */
function makeWatermarkSprite(image: CanvasImageSource, size: number): OffscreenCanvas | null {
  const made = sprites.get(size);
  if (made) return made;
  const margin = Math.ceil(Math.max(8, size * 0.22));
  const sprite = new OffscreenCanvas(size + 2 * margin, size + 2 * margin);
  const context = sprite.getContext('2d');
  if (!context) return null;
  context.imageSmoothingEnabled = true;
  context.imageSmoothingQuality = 'high';
  context.save();
  context.globalAlpha = 0.52;
  context.shadowColor = 'rgba(15, 23, 42, 0.22)';
  context.shadowBlur = Math.max(4, Math.round(size * 0.1));
  context.shadowOffsetY = Math.max(1, Math.round(size * 0.04));
  context.beginPath();
  context.arc(margin + size / 2, margin + size / 2, size / 2, 0, 2 * Math.PI);
  context.clip();
  context.drawImage(image, margin, margin, size, size);
  context.restore();
  sprites.set(size, sprite);
  return sprite;
}

/** Later calls share the first load. */
export function preloadLogo(): Promise<HTMLImageElement> {
  loading ??= (async () => {
    const { default: address } = await import('../../resources/icons/murri-logo.png');
    const image = new Image();
    image.src = address;
    await image.decode();
    logo = image;
    return image;
  })().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

/** Does nothing until `preloadLogo` has finished. */
export function drawLogoWatermark(context: DrawingContext, width: number, height: number) {
  if (!logo?.naturalWidth) return;
  const size = Math.round(Math.min(width, height) * OF_SHORTER_SIDE);
  const sprite = makeWatermarkSprite(logo, size);
  if (!sprite) return;
  // The sprite is larger than the logo, because it includes the shadow.
  const margin = (sprite.width - size) / 2;
  const x = width - size - Math.round(width * 0.025) - margin;
  const y = height - size - Math.round(height * 0.035) - margin;
  context.drawImage(sprite, x, y);
}
