/** A log entry from a recorder window: the event's name and its fields. */
export type RecorderLogEvent = { event: string } & RecorderLogFields;
type RecorderLogFields = Readonly<Record<string, unknown>>;

type Field = [name: string, value: string | number];

const text = (value: unknown) => (value === undefined || value === null ? '' : String(value));
const whole = (value: unknown) => Math.round(Number(value) || 0);
const atLeastZero = (value: unknown) => Math.max(0, whole(value));
const isGiven = (value: unknown) => value !== undefined && value !== null;

/** Returns the field unless its value is zero. */
const unlessZero = (name: string, value: number): Field[] => (value === 0 ? [] : [[name, value]]);

const EVENTS: Record<string, (fields: RecorderLogFields) => [start: string, ...Field[]]> = {
  'mic-attached': ({ label, bluetooth, sampleRate, latency, groupMates, inputs }) => [
    `mic attached label=${text(label)}`,
    ...unlessZero('bluetooth', bluetooth ? 1 : 0),
    ...unlessZero('sampleRate', whole(sampleRate)),
    ...unlessZero('latency', Number(latency) || 0),
    ...unlessZero('groupMates', whole(groupMates)),
    ...unlessZero('inputs', whole(inputs)),
  ],
  'mic-unavailable': ({ reason }) => [`mic unavailable reason=${text(reason)}`],
  'track-ended': ({ kind, liveMs }) => ['track-ended', ['kind', text(kind)], ['liveMs', atLeastZero(liveMs)]],
  recapture: ({ attempt, result }) => ['recapture', ['attempt', atLeastZero(attempt)], ['result', text(result)]],
  preflight: ({ result, action, screen, microphone, mic, camera, probe }) => [
    'preflight',
    ['result', text(result ?? action)],
    ['screen', text(screen)],
    ['mic', text(microphone ?? mic)],
    ['camera', text(camera)],
    ...(text(probe) === '' ? [] : [['probe', text(probe)] as Field]),
  ],
  step: ({ phase, kind }) => ['step', [text(phase), text(kind)]],
  'display-awake': ({ state, on, id }) => [
    `display-awake ${text(state ?? (typeof on === 'boolean' ? (on ? 'on' : 'off') : ''))}`.trim(),
    ['id', text(id)],
  ],
};

function otherEvent(event: string, fields: RecorderLogFields): [string, ...Field[]] {
  const { liveMs, pausedMs, durationMs, source, monotonic, phase, sinceStopMs, id, kind } = fields;
  const further: [string, unknown][] = [
    ['source', source],
    ['monotonic', monotonic === undefined ? undefined : Number(Boolean(monotonic))],
    ['phase', phase],
    ['sinceStopMs', isGiven(sinceStopMs) ? atLeastZero(sinceStopMs) : undefined],
    ['id', id],
    ['kind', kind],
  ];
  return [
    event,
    ['liveMs', atLeastZero(liveMs)],
    ['pausedMs', atLeastZero(pausedMs)],
    ['durationMs', atLeastZero(durationMs)],
    ...further.filter(([, value]) => isGiven(value)).map(([name, value]): Field => [name, text(value)]),
  ];
}

/** One line that people and scripts can read: `[recorder] track-ended kind=video liveMs=1200`. */
export function formatRecorderLog(event: string, fields: RecorderLogFields = {}): string {
  const [start, ...named] = Object.hasOwn(EVENTS, event)
    ? (EVENTS[event]?.(fields) ?? [event])
    : otherEvent(event, fields);
  return ['[recorder]', start, ...named.map(([name, value]) => `${name}=${value}`)].join(' ');
}

export function writeRecorderLog(out: Pick<Console, 'log'>, event: string, fields: RecorderLogFields = {}): string {
  const line = formatRecorderLog(event, fields);
  out.log(line);
  return line;
}
