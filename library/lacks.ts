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

/** What FFmpeg has found out about a file. Valid until the file changes. */
type Finding = Pick<FileFacts, 'size' | 'changedMs'> & {
  /** 0 if it can't be measured. */
  lengthMs?: number;
  /** The path of its picture, or an empty string if it has none. */
  picture?: string;
  asking?: Promise<unknown>;
};

export type Lacks = ReturnType<typeof createLacks>;

/** The only place that knows what a recording still lacks. Asks FFmpeg once about each file, even if that fails. */
export function createLacks() {
  const findings = new Map<string, Finding>();

  function findingOf(path: string, facts = factsNow(path)): Finding {
    const known = findings.get(path);
    if (known && known.size === facts?.size && known.changedMs === facts.changedMs) return known;
    const finding = { size: facts?.size ?? 0, changedMs: facts?.changedMs ?? 0 };
    findings.set(path, finding);
    return finding;
  }

  /** Runs one question at a time for each file, because many windows and lists can ask at once. */
  async function ask(finding: Finding, question: () => Promise<void>) {
    while (finding.asking) await finding.asking;
    finding.asking = question().finally(() => {
      finding.asking = undefined;
    });
    await finding.asking;
  }

  return {
    /** Returns what was found out before, without running FFmpeg. */
    known: (path: string, facts?: FileFacts): Readonly<Finding> => findingOf(path, facts),

    /** Whether FFmpeg could still find a length or a picture that the recording lacks. */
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

    /** Takes a picture from the film, and replaces the file at `destination`. */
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

/** Gives FFmpeg an encrypted film in plain form. Returns `nothing` if the film can't be decrypted here. */
const readable = <Answer>(path: string, ask: (film: string) => Promise<Answer>, nothing: Answer): Promise<Answer> =>
  isEncryptedFile(path) ? withPlainMedia(path, ask).catch(() => nothing) : ask(path);

/**
 * Returns what one of our own recordings lacks before it is finished, judging by its film in plain form. Films that
 * users add to the library stay as they are.
 */
export async function lacksOf(row: RecordingRow, media: string): Promise<Set<Lack>> {
  const lacks = new Set<Lack>();
  if (!row.duration_ms) lacks.add('length');
  if (!row.thumb_path || !existsSync(row.thumb_path)) lacks.add('picture');
  // After an export, the row has the type of the exported file.
  const isWebm = looksLikeWebm(row) && !/\.mp4$/i.test(media);
  if (isWebm || (await probeHeaderDurationMs(media)) === 0) lacks.add('mp4');
  return lacks;
}

export function looksLikeWebm({ mime_type, video_path, video_key }: Partial<RecordingRow>): boolean {
  return Boolean(mime_type?.includes('webm')) || [video_path, video_key].some((name) => /\.webm$/i.test(name ?? ''));
}
