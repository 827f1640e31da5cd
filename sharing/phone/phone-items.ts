import { extname } from 'node:path';
import { stringOrEmpty } from '../../core/unchecked-values';
import { FROM_PHONE } from '../../library/tags';

/** What a phone tells about a recording, in the terms of the library. */

export type PhoneFileMeta = {
  id: string;
  title: string;
  kind: 'meeting' | 'capture';
  durationMs: number;
  mimeType: string;
  filePath: string;
  recordedAt: string;
  transcript: string;
  notes: string;
  summary: string;
  /** What was said, as a list of turns by speakers or as a text. */
  speakers: unknown;
};

export function fileMetaFromHeader(item: Record<string, unknown>, filePath: string): PhoneFileMeta {
  return {
    id: stringOrEmpty(item.id) || `phone_${Date.now()}`,
    title: stringOrEmpty(item.title) || FROM_PHONE,
    kind: item.kind === 'meeting' ? 'meeting' : 'capture',
    durationMs: Math.max(0, Number(item.durationMs) || 0),
    mimeType: stringOrEmpty(item.contentType) || stringOrEmpty(item.mimeType) || 'application/octet-stream',
    filePath,
    recordedAt: stringOrEmpty(item.recordedAt) || stringOrEmpty(item.startedAt) || stringOrEmpty(item.createdAt),
    transcript: stringOrEmpty(item.transcript),
    notes: stringOrEmpty(item.notes),
    summary: stringOrEmpty(item.summary),
    speakers: item.speakers,
  };
}

/** Returns the extension of a file name that comes from outside. */
export function mediaExtension(fileName: string): string {
  const extension = extname(fileName).toLowerCase();
  return /^\.[a-z0-9]{1,8}$/.test(extension) && extension !== '.json' ? extension : '.bin';
}

export const isPhoneMeeting = ({ id, kind }: Pick<PhoneFileMeta, 'id' | 'kind'>) =>
  kind === 'meeting' || id.startsWith('mtg_');

export const isVideoCapture = ({ mimeType, filePath }: Pick<PhoneFileMeta, 'mimeType' | 'filePath'>) =>
  !mimeType.startsWith('audio/') && (mimeType.includes('video') || /\.(?:mp4|webm|mov|m4v)$/i.test(filePath));

export function meetingMediaName({ mimeType, filePath }: Pick<PhoneFileMeta, 'mimeType' | 'filePath'>): string {
  const told = `${mimeType} ${extname(filePath)}`;
  if (told.includes('mp4')) return 'video.mp4';
  return told.includes('webm') ? 'audio.webm' : 'audio.wav';
}

// --- When it was ----------------------------------------------------------------------------------------------------

const CAPTURE_TITLE = /^Capture (\d{4})-(\d\d)-(\d\d) (\d\d):(\d\d)$/;
/** A shorter recording is taken to begin and end in the same minute. */
const SHORT_MS = 30_000;

function timeInTitle(title: string): number[] {
  const [, year, month, day, hour, minute] = title.match(CAPTURE_TITLE)?.map(Number) ?? [];
  if (year === undefined) return [];
  return [new Date(year, (month ?? 1) - 1, day, hour, minute).getTime()];
}

const twoDigits = (value: number) => String(value).padStart(2, '0');

function titleAt(time: number): string {
  const at = new Date(time);
  const day = [at.getFullYear(), twoDigits(at.getMonth() + 1), twoDigits(at.getDate())].join('-');
  return `Capture ${day} ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}

/** Captures are named after their beginning, but the phone tells when they ended. */
export function captureTitleAndStart({ title, recordedAt, durationMs }: PhoneFileMeta, now = Date.now()) {
  const recorded = [Date.parse(recordedAt)].filter((time) => !Number.isNaN(time));
  const named = timeInTitle(title);
  const inferred = durationMs > SHORT_MS ? recorded.map((time) => time - durationMs) : [];
  const known = [...named, ...inferred, ...recorded];
  const start = known.length ? Math.min(...known) : now;
  return { title: named.length ? titleAt(start) : title || FROM_PHONE, created_at: new Date(start).toISOString() };
}

export function meetingTimes({ recordedAt }: PhoneFileMeta, durationMs: number, now = Date.now()) {
  const start = Date.parse(recordedAt) || now;
  const started_at = new Date(start).toISOString();
  return { started_at, ended_at: new Date(start + durationMs).toISOString(), created_at: started_at };
}

// --- What was said --------------------------------------------------------------------------------------------------

export function labeledTranscript({ transcript, speakers }: Pick<PhoneFileMeta, 'transcript' | 'speakers'>): string {
  if (transcript.trim()) return transcript.trim();
  if (!Array.isArray(speakers)) return stringOrEmpty(speakers).trim();
  return speakers
    .flatMap((turn: Record<string, unknown> | null) => {
      const words = (stringOrEmpty(turn?.text) || stringOrEmpty(turn?.transcript)).trim();
      const speaker = (stringOrEmpty(turn?.speaker) || stringOrEmpty(turn?.label)).trim();
      return words ? [speaker ? `${speaker}: ${words}` : words] : [];
    })
    .join('\n\n');
}
