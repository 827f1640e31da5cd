import type { Breadcrumb, ErrorEvent } from '@sentry/node';
import { redactSensitiveUrl, redactUrlsInText } from './redact-url';

/**
 * Removes personal data and secrets from crash reports before they leave the computer. These functions run inside the
 * reporting client, where an error or an endless loop would lose the report.
 */

const HIDDEN = '[redacted]';

const SENSITIVE_FIELDS = new Set(
  `email e-mail name username user displayName fullName transcript notes summary title meetingTitle meeting path
  filePath filename home homedir ip ipAddress ip_address remoteAddress apiKey apikey api_key authorization auth token
  secret dsn date_of_birth dateOfBirth dob birthday birthdate`
    .toLowerCase()
    .split(/\s+/),
);

/** Each service marks its keys with a prefix of its own. */
const API_KEYS = [
  'sk-ant-[\\w-]{8,}', // Anthropic
  'sk-[\\w-]{16,}', // OpenAI
  '(?:key|crsr)_[\\w-]{8,}', // Cursor
  'xox[baprs]-[a-zA-Z\\d-]{8,}', // Slack
];

const BYTE = '(?:25[0-5]|2[0-4]\\d|1?\\d?\\d)';

/**
 * The rest of a path that isn't in quotes. A space or an apostrophe can end such a path or be part of it, as on a drive
 * called "Ann's Disk". The text after it belongs to the path if another slash or the extension of a media file follows,
 * and no colon, comma or semicolon comes before it.
 */
const REST = /(?:(?<![:,;])(?:(?: |\b'\b)[^\s"':/\\]+)+(?:[\\/][^\s"')]*|(?<=\.(?:mp4|webm|m4a|wav))))*/;
const withRest = (path: RegExp) => new RegExp(path.source + REST.source, 'gi');

/** The order matters: each pattern sees what the earlier ones have left. */
const PATTERNS: [RegExp, string][] = [
  // Paths in quotes, as in the messages of errors, including their spaces and apostrophes. Every path is hidden,
  // because a library can be anywhere and its folders are named after meetings.
  [/(["'`])(?:[a-z]:)?[\\/].+?\1(?![\p{L}\d])/giu, '$1[redacted-path]$1'],
  // Only matches from the first character of an address. Otherwise, a long text without spaces would take minutes.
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

/** Returns a redacted copy; the given object stays as it is. */
export function redactObject<Value>(value: Value): Value {
  return typeof value === 'object' ? (redact(value, '', []) as Value) : value;
}

/** `around` holds the objects that contain the value, so that a circular reference is noticed. */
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
    // The query is also part of the address, where its values are hidden.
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
