/** Which titles say nothing, how long they may be and how they are written. The interface uses this, too. */

export const LONGEST_TITLE = 80;

/** What Tavlo calls a recording or a meeting until it has a title. */
const UNNAMED = 'recording|ai capture|meeting';
const DEFAULTS = `${UNNAMED}|meeting notes|notes|summary|untitled|untitled meeting|capture`;
const SERVICES = [
  'zoom(?: meeting)?|microsoft teams(?: meeting)?|teams(?: meeting)?',
  'meet|google\\s+meet|google\\s+meeting|webex(?: meeting)?',
].join('|');
const CALLS = `${SERVICES}|meeting|stand-?up|(?:weekly )?sync|call|huddle|catch[- ]?up|webinar`;
/** Also matches an empty text, because there may be no title at all. */
const wholly = (names: string) => new RegExp(`^(?:${names})?$`, 'su');
const IS_UNNAMED = wholly(UNNAMED);
const PLACEHOLDER = wholly(`${DEFAULTS}|${SERVICES}`);
const NO_TOPIC = wholly(`${DEFAULTS}|${CALLS}`);
/** A hyphen before a letter is within a word, as in "Call-centre" and "Teams-Umstellung". */
const GENERIC = wholly(`${DEFAULTS}|(?:${CALLS})(?:\\s*(?:[–:|#]|-(?!\\p{L})).*)?`);

const plain = (title: string | null | undefined) => (title ?? '').trim().toLowerCase();

/** Whether this is only the name that Tavlo gives until there is a title. */
export const isUnnamed = (title: string | null | undefined) => IS_UNNAMED.test(plain(title));

/** Whether nobody has chosen this title: it is a default, or only the name of a service for calls. */
export const isPlaceholderTitle = (title: string | null | undefined) => PLACEHOLDER.test(plain(title));

/**
 * The same for titles that come from the window of a call, where "Standup" and "Call: 3 May" say nothing either. In a
 * calendar, somebody has chosen them.
 */
export const isGenericTitle = (title: string | null | undefined) => GENERIC.test(plain(title));

/** Shortens a text without leaving half a word at its end. Some scripts have no spaces between words. */
export const shortened = (text: string, most: number) =>
  text.length <= most ? text : text.slice(0, most + 1).replace(/\s+\S{0,20}$|.$/u, '');

/** Removes the characters that some file systems don't allow in names. */
export const removeForbiddenCharacters = (text: string) => text.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '');

/** The word "title" in the languages of the interface. */
const TITLE = 'title|titel|titre|título|titolo|tytuł|název|başlık|заголовок|标题|العنوان';
const TITLE_LINE = new RegExp(`^[#*\\s]*(?:${TITLE})[*\\s]*[:：]`, 'iu');
/** What models write in front of a title: "Title:", "Here is one:". */
const LABEL = new RegExp(
  `^(?:[^\\p{L}\\p{N}]*(?:${TITLE}|meeting (?:notes|summary|title))[*\\s]*(?:[:：]|\\s[-–—]\\s)|[^"“„«]*:\\s*(?=["“„«][^"“”»]+["“”»]$))+`,
  'iu',
);

/** Whether a line of an answer says that it is the title. */
export const isTitleLine = (line = '') => TITLE_LINE.test(line);

/** Removes what a model writes around a title. Null if the title names no topic. */
export function tidyTitle(written: string | null | undefined): string | null {
  const line = (written ?? '').split('\n').find((text) => text.trim() && !/:\s*$/.test(text)) ?? '';
  const bare = line
    .trim()
    .replace(LABEL, '')
    .replace(/^[-"'“„«‘`#*\s]+/, '')
    .replace(/["'”“»’`*.!?\s]+$/, '')
    // File names can't contain these characters. Just removing them would join two words into one.
    .replace(/\s*[:|]\s+/g, ' – ')
    .replace(/(?<=[\p{L}\p{N}])[/:](?=[\p{L}\p{N}])/gu, '-');
  // Small models sometimes answer in JSON, and make mistakes in it.
  if (bare.startsWith('{')) return null;
  const title = shortened(removeForbiddenCharacters(bare).trim(), LONGEST_TITLE);
  return NO_TOPIC.test(plain(title)) ? null : title;
}
