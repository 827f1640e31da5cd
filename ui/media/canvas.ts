type Surface = { context: CanvasRenderingContext2D; width: number; height: number };

/** An empty surface in the size at which the canvas is shown, sharp on every display. Nothing while it isn't shown. */
export function fitCanvas(
  canvas: HTMLCanvasElement,
  { width, height } = { width: canvas.clientWidth, height: canvas.clientHeight },
): Surface | null {
  const ratio = window.devicePixelRatio || 1;
  const pixelWidth = Math.max(1, Math.round(width * ratio));
  const pixelHeight = Math.max(1, Math.round(height * ratio));
  // Setting a size throws the canvas's memory away, also when the size is the same.
  if (canvas.width !== pixelWidth) canvas.width = pixelWidth;
  if (canvas.height !== pixelHeight) canvas.height = pixelHeight;
  const context = canvas.getContext('2d');
  if (!context || width <= 0 || height <= 0) return null;
  context.setTransform(ratio, 0, 0, ratio, 0, 0);
  context.clearRect(0, 0, width, height);
  return { context, width, height };
}
