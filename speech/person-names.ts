/** Names of people, as calendars, window titles and transcripts write them. */

const MEETING_WORD = /^(?:meeting|stand-?up|sync|call|zoom|zoom meeting|webinar|weekly sync|huddle|catch.?up)$/i;
const ROOM = /conference room|meeting room|\(resource\)|@resource/i;
const NO_PERSON =
  /\b(?:screen|presenting|payment|cookie|account|accounting|apply|upgrade|started|marketplace|bank|tax|digital|essentials|starling)\b/i;
const CAPITALISED = /^[\p{Lu}\p{Lt}][\p{Ll}'’-]{2,15}$/u;
const VOWEL = /[aeiouy]/i;

/** For comparing names. */
export const nameKey = (name: string) => name.replace(/\s+/g, ' ').trim().toLowerCase();

/** The name for use in a regular expression; whatever characters it has, they are plain text. */
export const namePattern = (name: string) => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');

/** In their order and first spelling, without repeats, rooms and words for meetings. */
export function uniqueNames(names: readonly string[]): string[] {
  const found = new Map<string, string>();
  for (const written of names) {
    const name = written.replace(/\s+/g, ' ').trim();
    const isPerson = name && !MEETING_WORD.test(name) && !ROOM.test(name);
    if (isPerson && !found.has(nameKey(name))) found.set(nameKey(name), name);
  }
  return [...found.values()];
}

export const mergeNames = (...lists: (readonly string[])[]) => uniqueNames(lists.flat());

/** One word written as a first name is. */
export const isCapitalisedWord = (word: string) => CAPITALISED.test(word);

/** Whether the text looks like a person's first and last name. */
export function likelyPerson(text: string): boolean {
  const name = text.trim().replace(/[.,]+$/, '');
  const words = name.split(/\s+/);
  return (
    name.length <= 40 &&
    !NO_PERSON.test(name) &&
    (words.length === 2 || words.length === 3) &&
    words.every((word) => isCapitalisedWord(word) && VOWEL.test(word))
  );
}
