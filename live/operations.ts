import { request, subscription } from '../core/operation';
import type { TranscriptSegment } from '../speech/transcript-segment';

/** Live audio is 16 kHz mono 16-bit. Its offset is its position in all the audio that was sent. */
export const liveOperations = {
  appendLiveStreamAudio: request<[sessionId: string, pcm: Uint8Array, offsetMs: number], void>(
    'append-live-stream-audio',
  ),
  /**
   * The whole text of the live meeting, after every change. Only its changed end is sent, with the number of characters
   * before it that stay, because sending hours of text every time would be too slow.
   */
  onLiveTranscript: subscription<[kept: number, end: string], [text: string]>('live-transcript', (kept, end) => {
    liveText = liveText.slice(0, kept) + end;
    return [liveText];
  }),

  // From outside: not used by Tavlo's own pages.
  /** A stretch of speech that the window has cut out itself. A partial one is sent again, longer. */
  appendLiveAudio: request<[sessionId: string, pcm: Uint8Array, offsetMs: number, kind: 'partial' | 'final'], void>(
    'append-live-audio',
  ),
  flushLiveTranscript: request<[sessionId: string], { segments: TranscriptSegment[] }>('flush-live-transcript'),
};

/** Only used in the window: the text that it has received so far. */
let liveText = '';
