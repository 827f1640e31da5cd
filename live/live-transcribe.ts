export * from '../speech/live-supplements';
export * from '../speech/merge-segments';
export * from '../speech/pcm';
export * from '../speech/transcribe-window';
export * from '../speech/transcript-gaps';
export * from './live-transcript-state';
