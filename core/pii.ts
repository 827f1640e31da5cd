import type { Breadcrumb, ErrorEvent } from '@sentry/node';
import { redactSensitiveUrl, redactUrlsInText } from './redact-url';

/**
 * Takes everything personal and every secret out of crash reports before they leave the computer. These functions run
 * inside the reporting client, where a failure or an endless loop would lose the report.
 */

const HIDDEN = '[redacted]';

const SENSITIVE_FIELDS = new Set(
  `email e-mail name username user displayName fullName transcript notes summary title meetingTitle meeting path
  filePath filename home homedir ip ipAddress ip_address remoteAddress apiKey apikey api_key authorization auth token
  secret dsn date_of_birth dateOfBirth dob birthday birthdate`
    .toLowerCase()
    .split(/\s+/),
);

/** By how their makers mark them. */
const API_KEYS = [
  'sk-ant-[\\w-]{8,}', // Anthropic
  'sk-[\\w-]{16,}', // OpenAI
  '(?:key|crsr)_[\\w-]{8,}', // Cursor
  'xox[baprs]-[a-zA-Z\\d-]{8,}', // Slack
];

const BYTE = '(?:25[0-5]|2[0-4]\\d|1?\\d?\\d)';

/**
 * Outside of quotes, a blank or an apostrophe can end a path or stand in it, as on a drive called "Ann's Disk". What leads
 * to another slash or to the ending of a film belongs to it, unless a colon or a comma has ended it before.
 */
const REST = /(?:(?<![:,;])(?:(?: |\b'\b)[^\s"':/\\]+)+(?:[\\/][^\s"')]*|(?<=\.(?:mp4|webm|m4a|wav))))*/;
const withRest = (path: RegExp) => new RegExp(path.source + REST.source, 'gi');

/** In this order: a later pattern finds what an earlier one has left. */
const PATTERNS: [RegExp, string][] = [
  // In quotes, as errors have them, with all blanks and apostrophes. A library can lie anywhere, and its folders have the
  // titles of meetings.
  [/(["'`])(?:[a-z]:)?[\\/].+?\1(?![\p{L}\d])/giu, '$1[redacted-path]$1'],
  // From its first character on: tried at each one, a long text without a blank would take minutes.
  [/(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '[redacted-email]'],
  [new RegExp(`\\b(?:${API_KEYS.join('|')})`, 'g'), '[redacted-key]'],
  [/\bbearer\s+[\w.\-+=/]+/gi, 'Bearer [redacted-key]'],
  [new RegExp(`\\b(?:${BYTE}\\.){3}${BYTE}\\b`, 'g'), '[redacted-ip]'],
  [/\b(?:[\da-f]{1,4}:){2,7}[\da-f]{1,4}\b/gi, '[redacted-ip]'],
  [
    withRest(/(?:[a-z]:\\|\\\\)?(?:\/(?:Users|home)\/[^/\s]+|\\(?:Users|home)\\[^\\\s]+|\/root\b)(?:[\\/]\S*)?/),
    '[redacted-path]',
  ],
  [withRest(/(^|[\s"'=(])(?:[a-z]:\\|\/[^\s"'/)]+\/)[^\s"')]+/), '$1[redacted-path]'],
];

export function redactString<Value>(value: Value): Value | string {
  if (typeof value !== 'string' || !value) return value;
  let text = redactUrlsInText(value);
  for (const [pattern, marker] of PATTERNS) text = text.replace(pattern, marker);
  return text;
}

/** A scrubbed copy; the given object stays as it is. */
export function redactObject<Value>(value: Value): Value {
  return typeof value === 'object' ? (redact(value, '', []) as Value) : value;
}

/** `around` holds the objects that the value lies in: one that is met again would have no end. */
function redact(value: unknown, fieldName: string, around: object[]): unknown {
  if (SENSITIVE_FIELDS.has(fieldName.toLowerCase())) {
    return value === undefined || value === null || value === '' ? value : HIDDEN;
  }
  if (typeof value !== 'object' || value === null) return redactString(value);
  if (around.includes(value)) return HIDDEN;
  const inside = [...around, value];
  if (Array.isArray(value)) return value.map((item) => redact(item, '', inside));
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, redact(field, name, inside)]));
}

export function beforeSend<Event extends Pick<ErrorEvent, 'user' | 'request'>>(event: Event): Event {
  if (!event) return event;
  const sent = redactObject(event);
  if (sent.user) sent.user = {};
  if (sent.request) {
    // The query also stands in the address, where its values are hidden.
    const { cookies: _, headers: __, query_string: ___, ...request } = sent.request;
    if (request.url) request.url = redactString(redactSensitiveUrl(request.url));
    if (/\/(?:auth|me)(?:[/?#]|$)/.test(request.url ?? '')) delete request.data;
    sent.request = request;
  }
  return sent;
}

export function beforeBreadcrumb(breadcrumb: Breadcrumb): Breadcrumb {
  return redactObject(breadcrumb);
}
