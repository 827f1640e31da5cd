/** What the encoder gets: exactly the frames that were painted, each at its time. */

type FrameTrack = MediaStreamTrack & { readonly writable: WritableStream<VideoFrame> };

declare global {
  /** Takes finished frames as they are, where a canvas would have to be read back. Not every engine has it. */
  var MediaStreamTrackGenerator: (new (options: { kind: 'video' }) => FrameTrack) | undefined;
}

export type FrameOutput = {
  track: MediaStreamTrack;
  /** Whether pictures can go to the encoder without being painted on the canvas first. */
  takesFrames: boolean;
  sendFrame(frame: VideoFrame): Promise<void>;
  sendCanvas(): Promise<void>;
};

/** The colours of a captured display. All frames must tell the same, or a converter mistakes some for others. */
const COLOURS: VideoColorSpaceInit = {
  primaries: 'smpte170m',
  transfer: 'smpte170m',
  matrix: 'smpte170m',
  fullRange: false,
};

export const frameTime = () => Math.round(performance.now() * 1000);

export function createFrameOutput(canvas: HTMLCanvasElement): FrameOutput {
  const Generator = globalThis.MediaStreamTrackGenerator;
  if (!Generator) {
    const track = canvas.captureStream(0).getVideoTracks()[0] as CanvasCaptureMediaStreamTrack;
    return { track, takesFrames: false, sendFrame: async () => {}, sendCanvas: async () => track.requestFrame() };
  }
  const track = new Generator({ kind: 'video' });
  const writer = track.writable.getWriter();
  let pixels = new Uint8Array();

  /**
   * Frames are sent as copies. The encoder goes by when a frame was captured, where it knows that, and a picture that is
   * shown for longer would have no place in the recording; and a canvas tells other colours than a display.
   */
  async function send(frame: VideoFrame) {
    const { format, visibleRect } = frame;
    if (!format || !visibleRect) return;
    const size = frame.allocationSize();
    if (pixels.length !== size) pixels = new Uint8Array(size);
    const layout = await frame.copyTo(pixels);
    const { width: codedWidth, height: codedHeight } = visibleRect;
    const timestamp = frameTime();
    const copy = new VideoFrame(pixels, { format, codedWidth, codedHeight, timestamp, layout, colorSpace: COLOURS });
    // The track closes the frame. Once the take is over it takes no more.
    writer.write(copy).catch(() => copy.close());
  }

  return {
    track,
    takesFrames: true,
    sendFrame: send,
    async sendCanvas() {
      const painted = new VideoFrame(canvas, { timestamp: frameTime(), alpha: 'discard' });
      try {
        await send(painted);
      } finally {
        painted.close();
      }
    },
  };
}
