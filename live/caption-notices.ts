/** Messages for the user when captions are missing or late. The recording continues in both cases. */

export const COULD_NOT_START = 'Live captions could not start. The meeting will still record.';
export const CAPTIONS_LAG = 'Live transcription degraded — captions may lag until processing finishes.';
