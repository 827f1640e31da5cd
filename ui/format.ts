import { type LocaleCode, regionalLocale } from './languages';

export { formatClock } from '../core/format-clock';

const UNIT_SECONDS = [86_400, 3_600, 60, 1];

/** Short signs for day, hour, minute and second, for a row of the library. `Intl` has none for German. */
const UNIT_SIGNS: Partial<Record<LocaleCode, string[]>> = {
  en: ['d', 'h', 'm', 's'],
  ru: [' д', ' ч', ' мин', ' с'],
  tr: [' g', ' sa', ' dk', ' sn'],
  zh: ['天', '小时', '分', '秒'],
  ar: [' ي', ' س', ' د', ' ث'],
};
const INTERNATIONAL_SIGNS = [' d', ' h', ' min', ' s'];

/**
 * Formats a duration, for example as "1h 2m 3s" or "1 h 2 min 3 s". It starts with the largest unit that isn't zero,
 * and always ends with the seconds.
 */
export function formatDuration(ms: number, locale: LocaleCode) {
  const signs = UNIT_SIGNS[locale] ?? INTERNATIONAL_SIGNS;
  let rest = Math.max(0, Math.round(ms / 1000));
  const parts: string[] = [];
  UNIT_SECONDS.forEach((seconds, i) => {
    const count = Math.floor(rest / seconds);
    rest %= seconds;
    if (count || parts.length || seconds === 1) parts.push(`${count}${signs[i]}`.replace(' ', '\u202f'));
  });
  return parts.join(' ');
}

/** Formats a file size, and keeps the number and its unit on the same line. */
function formatSize(size: number, unit: 'megabyte' | 'gigabyte', digits: number, locale: LocaleCode) {
  return new Intl.NumberFormat(regionalLocale(locale), {
    style: 'unit',
    unit,
    // Few people know the short Arabic units.
    unitDisplay: locale === 'ar' ? 'long' : 'short',
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  })
    .format(size)
    .replace(' ', '\u00a0');
}

/** Formats a file size in the decimal units in which disks are sold. */
export const formatBytes = (bytes: number, locale: LocaleCode) =>
  bytes < 1e9 ? formatSize(bytes / 1e6, 'megabyte', 0, locale) : formatSize(bytes / 1e9, 'gigabyte', 1, locale);

/** Translates an approximate size from the main process, such as "4 GB". */
export const formatGigabytes = (named: string, locale: LocaleCode) =>
  formatSize(Number.parseInt(named, 10), 'gigabyte', 0, locale);

const DAY = { day: 'numeric', month: 'short' } as const;
const DATE = { ...DAY, year: 'numeric' } as const;
const TIME = { hour: '2-digit', minute: '2-digit' } as const;
const FORMS = {
  dateTime: { ...DATE, ...TIME },
  date: DATE,
  weekdayDate: { ...DATE, weekday: 'short' },
  weekday: { ...DAY, weekday: 'short' },
  time: TIME,
} as const;

/** Reused, because creating a format takes longer than rendering the rest of a library card. */
const dateFormats = new Map<string, Intl.DateTimeFormat>();

function makeDateFormat(region: string, form: keyof typeof FORMS) {
  const options = { ...FORMS[form], timeZone: 'UTC' };
  const format = new Intl.DateTimeFormat(region, options);
  // Hours have two digits in "09:15", but not in "9:15 AM".
  return format.resolvedOptions().hour12 ? new Intl.DateTimeFormat(region, { ...options, hour: 'numeric' }) : format;
}

/** Formats a date or time for the current time zone, in the window's language. Empty for an invalid date. */
export function formatDate(value: string | number | Date, form: keyof typeof FORMS, locale: LocaleCode) {
  const date = new Date(value);
  if (Number.isNaN(date.getTime())) return '';
  const region = regionalLocale(locale);
  const key = `${region} ${form}`;
  const format = dateFormats.get(key) ?? makeDateFormat(region, form);
  dateFormats.set(key, format);
  // A format keeps the time zone in which it was created, but people travel. So the format uses UTC, and the current
  // offset is applied here.
  const text = format.format(date.getTime() - date.getTimezoneOffset() * 60_000);
  // Beside an English title, the browser would otherwise show the parts of an Arabic date in different places.
  return locale === 'ar' ? `\u2068${text}\u2069` : text;
}

/** Formats the day and the time. An event that takes the whole day has no time, but only a date like `2026-03-12`. */
export const formatDateTime = (value: string | number | Date, locale: LocaleCode) =>
  /^\d{4}-\d\d-\d\d$/.test(String(value))
    ? formatDate(`${value}T00:00`, 'date', locale)
    : formatDate(value, 'dateTime', locale);

/** Formats a calendar day such as `2026-03-12`, with its weekday. */
export const formatDay = (day: string, locale: LocaleCode) => formatDate(`${day}T00:00`, 'weekdayDate', locale);

/** Formats the first day of a month, as in "1 January 2027". Months count from 0, and 12 is the next January. */
export function formatFirstOfMonth(year: number, month: number, locale: LocaleCode) {
  const form = locale === 'en' ? 'en-GB' : regionalLocale(locale);
  const text = new Date(year, month, 1).toLocaleDateString(form, { dateStyle: 'long' });
  return locale === 'fr' ? text.replace(/^1 /, '1er ') : text;
}

/** Joins names, as in "Ana, Ben, and Zoë". */
export const formatList = (names: string[], locale: LocaleCode) =>
  new Intl.ListFormat(regionalLocale(locale)).format(names);

/** Matches days as summaries write them, but not in file names, addresses or code. */
const DAY_IN_TEXT = /(?<![\w/`.=-])\d{4}-\d\d-\d\d(?![\w/`-]|\.\w)/g;

/** Replaces the days in a text with the result of `formatDay`. */
export const withReadableDays = (text: string, locale: LocaleCode) =>
  text.replace(DAY_IN_TEXT, (day) => formatDay(day, locale) || day);
