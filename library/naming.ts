import { removeForbiddenCharacters } from '../core/titles';
import { userError } from '../core/user-error';

/** Makes file and folder names from titles. Runs without Node, so that the interface can use it too. */

const MAX_SLUG_LENGTH = 60;

const noTitle = () => userError('TITLE_REQUIRED', 'Name the video before saving.');

/** Local date and time as `YYYY-MM-DD-HHMM`. */
export function stamp(date = new Date()): string {
  const padded = (value: number, digits = 2) => String(value).padStart(digits, '0');
  const day = [padded(date.getFullYear(), 4), padded(date.getMonth() + 1), padded(date.getDate())].join('-');
  return `${day}-${padded(date.getHours())}${padded(date.getMinutes())}`;
}

export function displayTitle(title: unknown): string {
  const trimmed = String(title ?? '').trim();
  if (!trimmed) throw noTitle();
  return trimmed;
}

/** Removes the characters from a title that some file systems don't allow in names. */
export function cleanTitle(title: unknown): string {
  const cleaned = removeForbiddenCharacters(displayTitle(title));
  if (!cleaned) throw noTitle();
  return cleaned;
}

export function slugFromTitle(title: unknown): string {
  const hyphenated = cleanTitle(title)
    .replace(/[^A-Za-z0-9_.-]+/g, '-')
    .replace(/-{2,}/g, '-');
  // A leading dot would hide the file from the user, and from our own code, which ignores hidden files.
  const visible = hyphenated.replace(/^-|-$/g, '').replace(/^\.+/, '');
  return visible.slice(0, MAX_SLUG_LENGTH) || 'Tavlo';
}

/** `<slug>_<stamp>`, with `-<extra>` for names that are taken already. */
function videoBaseName(title: unknown, date = new Date(), extra: string | number = ''): string {
  const base = `${slugFromTitle(title)}_${stamp(date)}`;
  return extra === '' ? base : `${base}-${extra}`;
}

/** Returns the first free base name for a title: as it is, or else with `-2`, `-3` and so on. */
export function freeBaseName(title: unknown, isTaken: (baseName: string) => boolean, now = () => new Date()): string {
  let baseName = videoBaseName(title, now());
  for (let extra = 2; isTaken(baseName); extra += 1) baseName = videoBaseName(title, now(), extra);
  return baseName;
}
