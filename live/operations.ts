import { request, subscription } from '../core/operation';
import type { TranscriptSegment } from '../speech/transcript-segment';

/** Live audio is 16 kHz mono 16-bit; its offset is where in the sent audio it begins. */
export const liveOperations = {
  appendLiveStreamAudio: request<[sessionId: string, pcm: Uint8Array, offsetMs: number], void>(
    'append-live-stream-audio',
  ),
  /**
   * The whole text of the live meeting, whenever it has changed. Only its new end is sent, after so many characters that
   * stay: the text of hours would take longer on its way than it took to be heard.
   */
  onLiveTranscript: subscription<[kept: number, end: string], [text: string]>('live-transcript', (kept, end) => {
    liveText = liveText.slice(0, kept) + end;
    return [liveText];
  }),

  // From outside.
  /** A stretch of speech that the window has cut out itself; a partial one comes again. */
  appendLiveAudio: request<[sessionId: string, pcm: Uint8Array, offsetMs: number, kind: 'partial' | 'final'], void>(
    'append-live-audio',
  ),
  flushLiveTranscript: request<[sessionId: string], { segments: TranscriptSegment[] }>('flush-live-transcript'),
};

/** In the window: what it has received so far. */
let liveText = '';
