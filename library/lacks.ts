import { existsSync } from 'node:fs';
import { isEncryptedFile } from './encryption/encrypted-container';
import { type FileFacts, factsNow } from './folder-memory';
import { isFilledFile } from './media/ffmpeg';
import { probeDurationMs, probeHeaderDurationMs } from './media/media-duration';
import { extractThumb } from './media/thumbnails';
import { isAiFolderMime, type RecordingRow } from './recording-view';
import { withPlainMedia } from './storage';

/** What a recording can lack. `mp4` stands for a file that other programs play and seek in. */
type Lack = 'length' | 'picture' | 'mp4';

/** What FFmpeg told about a file, for as long as that stays as it was. */
type Finding = Pick<FileFacts, 'size' | 'changedMs'> & {
  /** 0 when it cannot be measured. */
  lengthMs?: number;
  /** Where its picture lies; empty text when it has none. */
  picture?: string;
  asking?: Promise<unknown>;
};

export type Lacks = ReturnType<typeof createLacks>;

/** The one place that knows what a recording still lacks. FFmpeg is asked once about each file, however often it fails. */
export function createLacks() {
  const findings = new Map<string, Finding>();

  function findingOf(path: string, facts = factsNow(path)): Finding {
    const known = findings.get(path);
    if (known && known.size === facts?.size && known.changedMs === facts.changedMs) return known;
    const finding = { size: facts?.size ?? 0, changedMs: facts?.changedMs ?? 0 };
    findings.set(path, finding);
    return finding;
  }

  /** One question at a time for each file: many windows and listings can ask together. */
  async function ask(finding: Finding, question: () => Promise<void>) {
    while (finding.asking) await finding.asking;
    finding.asking = question().finally(() => {
      finding.asking = undefined;
    });
    await finding.asking;
  }

  return {
    /** What was found out before. */
    known: (path: string, facts?: FileFacts): Readonly<Finding> => findingOf(path, facts),

    /** Whether the file could still tell a length or a picture that the recording lacks. */
    canTellMore({ duration_ms, thumb_key, mime_type }: RecordingRow, path: string, facts: FileFacts): boolean {
      if (isAiFolderMime(mime_type)) return false;
      const { lengthMs, picture } = findingOf(path, facts);
      const mayHavePicture = picture !== '' && !mime_type?.startsWith('audio/');
      return (!duration_ms && lengthMs === undefined) || (!thumb_key && mayHavePicture);
    },

    async measureLengthMs(path: string): Promise<number> {
      const finding = findingOf(path);
      await ask(finding, async () => {
        finding.lengthMs ??= await readable(path, probeDurationMs, 0);
      });
      return finding.lengthMs ?? 0;
    },

    /** Takes a picture from the film, in the place of what lies there. */
    async takePicture(path: string, destination: string): Promise<boolean> {
      const finding = findingOf(path);
      await ask(finding, async () => {
        if (finding.picture === destination && isFilledFile(destination)) return;
        const isTaken = await readable(path, (film) => extractThumb(film, destination), false);
        finding.picture = isTaken ? destination : '';
      });
      return finding.picture !== '';
    },
  };
}

/** FFmpeg gets an encrypted film in plain form. One that can't be opened here tells nothing. */
const readable = <Answer>(path: string, ask: (film: string) => Promise<Answer>, nothing: Answer): Promise<Answer> =>
  isEncryptedFile(path) ? withPlainMedia(path, ask).catch(() => nothing) : ask(path);

/**
 * What a recording of ours lacks before it is finished, by its film in plain form. Those that people bring along stay as
 * they are.
 */
export async function lacksOf(row: RecordingRow, media: string): Promise<Set<Lack>> {
  const lacks = new Set<Lack>();
  if (!row.duration_ms) lacks.add('length');
  if (!row.thumb_path || !existsSync(row.thumb_path)) lacks.add('picture');
  // After an export the row tells the type of that one.
  const isWebm = looksLikeWebm(row) && !/\.mp4$/i.test(media);
  if (isWebm || (await probeHeaderDurationMs(media)) === 0) lacks.add('mp4');
  return lacks;
}

export function looksLikeWebm({ mime_type, video_path, video_key }: Partial<RecordingRow>): boolean {
  return Boolean(mime_type?.includes('webm')) || [video_path, video_key].some((name) => /\.webm$/i.test(name ?? ''));
}
