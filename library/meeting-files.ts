/** What the files in a meeting's folder are called. */

export const MEETING_FILE = 'meeting.json';

/** The recording of the meeting. One from a phone is `audio.wav`, whatever its format. */
export const MEETING_MEDIA = ['video.webm', 'video.mp4', 'audio.webm', 'audio.mp4', 'audio.wav'];

/** What that was becoming when the program was killed, or the library copied. */
export const HALF_MADE_MEDIA = ['video.packed.mp4', 'audio.webm.seek.webm', 'audio.webm.seek.mp4'];

export const TRANSCRIPT = 'transcript.txt';
export const NOTES = 'notes.md';
export const SUMMARY = 'summary.md';
/** What was written down during the meeting. */
export const DRAFT = 'live-transcript-draft.txt';

/** All that are encrypted. */
export const MEETING_TEXTS = [TRANSCRIPT, NOTES, SUMMARY, DRAFT];
