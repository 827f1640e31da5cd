/** The names of the files in a meeting's folder. */

export const MEETING_FILE = 'meeting.json';

/** The recording of the meeting. One from a phone is `audio.wav`, whatever its format. */
export const MEETING_MEDIA = ['video.webm', 'video.mp4', 'audio.webm', 'audio.mp4', 'audio.wav'];

/** Unfinished conversions of that recording, left behind when the program was killed or the library was copied. */
export const HALF_MADE_MEDIA = ['video.packed.mp4', 'audio.webm.seek.webm', 'audio.webm.seek.mp4'];

export const TRANSCRIPT = 'transcript.txt';
export const NOTES = 'notes.md';
export const SUMMARY = 'summary.md';
/** The transcript that is written during the meeting. */
export const DRAFT = 'live-transcript-draft.txt';

/** The texts that are encrypted. */
export const MEETING_TEXTS = [TRANSCRIPT, NOTES, SUMMARY, DRAFT];
