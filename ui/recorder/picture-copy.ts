/**
 * Copies frames so that a canvas can draw them. Without a graphics card, drawing them directly would cost the processor
 * many times as much, because their colours would be converted pixel by pixel.
 */
export function createPictureCopy() {
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext('2d', { alpha: false, willReadFrequently: true });
  let pixels: ImageData | undefined;

  /** The picture may be closed as soon as this has been called. */
  return async (picture: VideoFrame): Promise<OffscreenCanvas> => {
    const { width = 1, height = 1 } = picture.visibleRect ?? {};
    if (!pixels || canvas.width !== width || canvas.height !== height) {
      canvas.width = width;
      canvas.height = height;
      pixels = new ImageData(width, height);
    }
    await picture.copyTo(pixels.data, { format: 'RGBA' } as VideoFrameCopyToOptions);
    context?.putImageData(pixels, 0, 0);
    return canvas;
  };
}
