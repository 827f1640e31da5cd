import { type DrawingContext, drawAnnotations, drawWebcamBubble, type Stroke } from '../../capture/drawing/annotations';
import type { Point, Rectangle, Size } from '../../platform';
import { createPictureCopy } from './picture-copy';
import { hexToRgba, NO_ZOOM, type ZoomFrame } from './zoom-follower';

const BACKGROUND = '#E8F0FF';
const LEAST_ZOOM = 0.004;
const CLICK_RADIUS = 0.04;
const CLICK_FILL = 0.16;

/** Everything that is drawn over the picture of the display. */
export type Layers = {
  zoom: ZoomFrame;
  clickColour: string;
  strokes: readonly Stroke[];
  face: VideoFrame | null;
  facePlace: Point | null;
  /** Whether the captured display already contains the camera bubble that the user sees on the screen. */
  isFaceInDisplay: boolean;
};

export const NO_LAYERS: Layers = {
  zoom: NO_ZOOM,
  clickColour: '',
  strokes: [],
  face: null,
  facePlace: null,
  isFaceInDisplay: false,
};

export const isZoomed = ({ scale }: ZoomFrame) => Math.abs(scale - 1) > LEAST_ZOOM;

/**
 * Returns where a picture is placed in the frame. It keeps its proportions, also when a recorded window is resized. A
 * difference of less than two pixels comes from rounding and is ignored.
 */
export function placeInFrame(picture: Size, frame: Size): Rectangle {
  const scale = Math.min(frame.width / picture.width, frame.height / picture.height);
  const [width, height] = [picture.width * scale, picture.height * scale];
  const isWhole = frame.width - width < 2 && frame.height - height < 2;
  if (isWhole) return { x: 0, y: 0, ...frame };
  return { x: (frame.width - width) / 2, y: (frame.height - height) / 2, width, height };
}

type Canvas = OffscreenCanvas | HTMLCanvasElement;
export type FrameComposer<Kind extends Canvas = OffscreenCanvas> = ReturnType<typeof createFrameComposer<Kind>>;

/** Composes one frame after the other on a canvas. */
export function createFrameComposer<Kind extends Canvas>(canvas: Kind) {
  const { width, height } = canvas;
  const context = canvas.getContext('2d', {
    alpha: false,
    willReadFrequently: true,
  }) as OffscreenCanvasRenderingContext2D;
  const copyDisplay = createPictureCopy();
  const copyFace = createPictureCopy();

  return {
    canvas,
    /** The frames may be closed as soon as this has been called. */
    async compose(display: VideoFrame, layers: Layers) {
      const { zoom, isFaceInDisplay, facePlace } = layers;
      const [picture, face] = await Promise.all([copyDisplay(display), layers.face && copyFace(layers.face)]);
      const place = placeInFrame(picture, { width, height });
      const drawFace = () => face && drawWebcamBubble(context, face, place.width, place.height, facePlace);

      context.resetTransform();
      context.fillStyle = BACKGROUND;
      context.fillRect(0, 0, width, height);
      context.translate(place.x, place.y);
      context.save();
      if (isZoomed(zoom)) {
        const [x, y] = [zoom.x * place.width, zoom.y * place.height];
        context.translate(x, y);
        context.scale(zoom.scale, zoom.scale);
        context.translate(-x, -y);
      }
      // When a picture is made much smaller, low quality leaves out parts of letters.
      context.imageSmoothingQuality = picture.width > 2 * place.width ? 'high' : 'low';
      context.drawImage(picture, 0, 0, place.width, place.height);
      const strokes = layers.strokes.map((stroke) => ({ ...stroke, ...stroke.onWindow }));
      drawAnnotations(context, strokes, place.width, place.height);
      drawClicks(context, layers, place);
      // The captured bubble is zoomed with the display, so the face that covers it has to be zoomed as well.
      if (isFaceInDisplay) drawFace();
      context.restore();
      if (!isFaceInDisplay) drawFace();
    },
  };
}

/** Returns the composed frame as a JPEG. The given frames may be closed as soon as this has been called. */
export async function photograph(display: VideoFrame, layers: Layers, { width, height }: Size, quality: number) {
  const { canvas, compose } = createFrameComposer(new OffscreenCanvas(width, height));
  await compose(display, layers);
  const file = await canvas.convertToBlob({ type: 'image/jpeg', quality });
  return new Uint8Array(await file.arrayBuffer());
}

function drawClicks(context: DrawingContext, { zoom, clickColour }: Layers, { width, height }: Size) {
  const radius = CLICK_RADIUS * Math.min(width, height);
  for (const { u, v, fade } of zoom.clicks) {
    context.beginPath();
    context.arc(u * width, v * height, radius, 0, 2 * Math.PI);
    context.fillStyle = hexToRgba(clickColour, CLICK_FILL * fade);
    context.fill();
    context.strokeStyle = hexToRgba(clickColour, fade);
    context.lineWidth = Math.max(4, 0.14 * radius);
    context.stroke();
  }
}
