import { request, subscription } from '../core/operation';

export const liveOperations = {
  appendLiveAudio: request<unknown[], unknown>('append-live-audio'),
  appendLiveStreamAudio: request<unknown[], unknown>('append-live-stream-audio'),
  flushLiveTranscript: request<unknown[], unknown>('flush-live-transcript'),
  onLiveTranscript: subscription<unknown[]>('live-transcript'),
};
