/**
 * Copies the pictures of a video so that a canvas can draw them. Drawing the video itself costs the processor many
 * times as much wherever there is no graphics card to do it, because its colours are then converted pixel by pixel.
 */
export function createPictureCopy() {
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext('2d', { alpha: false, willReadFrequently: true });
  let pixels: ImageData | undefined;

  async function copyOf(picture: VideoFrame): Promise<OffscreenCanvas> {
    const { width = 1, height = 1 } = picture.visibleRect ?? {};
    if (!pixels || canvas.width !== width || canvas.height !== height) {
      canvas.width = width;
      canvas.height = height;
      pixels = new ImageData(width, height);
    }
    try {
      await picture.copyTo(pixels.data, { format: 'RGBA' } as VideoFrameCopyToOptions);
      context?.putImageData(pixels, 0, 0);
    } catch {
      context?.drawImage(picture, 0, 0);
    }
    return canvas;
  }

  return {
    copyOf,
    async copyVideo(video: HTMLVideoElement): Promise<OffscreenCanvas> {
      const picture = new VideoFrame(video, { timestamp: 0 });
      try {
        return await copyOf(picture);
      } finally {
        picture.close();
      }
    },
  };
}
