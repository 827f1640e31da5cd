type Surface = { context: CanvasRenderingContext2D; width: number; height: number };

/**
 * Clears a canvas and fits it to the size at which it is shown, so that it is sharp on every display. Returns null
 * while it isn't shown.
 */
export function fitCanvas(
  canvas: HTMLCanvasElement,
  { width, height } = { width: canvas.clientWidth, height: canvas.clientHeight },
): Surface | null {
  const ratio = window.devicePixelRatio || 1;
  const pixelWidth = Math.max(1, Math.round(width * ratio));
  const pixelHeight = Math.max(1, Math.round(height * ratio));
  // Setting the size makes the browser allocate the canvas again, even if the size stays the same.
  if (canvas.width !== pixelWidth) canvas.width = pixelWidth;
  if (canvas.height !== pixelHeight) canvas.height = pixelHeight;
  const context = canvas.getContext('2d');
  if (!context || width <= 0 || height <= 0) return null;
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  return { context, width, height };
}
