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
  sendFrame(frame: VideoFrame): void;
  sendCanvas(): void;
};

export const frameTime = () => Math.round(performance.now() * 1000);

export function createFrameOutput(canvas: HTMLCanvasElement): FrameOutput {
  const Generator = globalThis.MediaStreamTrackGenerator;
  if (!Generator) {
    const track = canvas.captureStream(0).getVideoTracks()[0] as CanvasCaptureMediaStreamTrack;
    return { track, takesFrames: false, sendFrame: () => {}, sendCanvas: () => track.requestFrame() };
  }
  const track = new Generator({ kind: 'video' });
  const writer = track.writable.getWriter();
  function sendFrame(frame: VideoFrame) {
    // The track closes the frame. Once the take is over it takes no more.
    writer.write(frame).catch(() => frame.close());
  }
  return {
    track,
    takesFrames: true,
    sendFrame,
    sendCanvas: () => sendFrame(new VideoFrame(canvas, { timestamp: frameTime(), alpha: 'discard' })),
  };
}
