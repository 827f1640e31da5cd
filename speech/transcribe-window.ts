import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pcmToWav } from './pcm';
import { parseSrt } from './srt';
import type { RuntimeBudget } from './tools/runtime-budget';
import type { Whisper } from './tools/whisper';
import type { WhisperRuntime } from './tools/whisper-runtime';
import type { TranscriptSegment } from './transcript-segment';

const CLI_LIMIT_MS = 120_000;
const CLI_TIMEOUT = 'Live transcription timed out. Recorded audio is kept for recovery.';

/** The speech server, and the queue for all work with its model. */
type WindowServer = Pick<WhisperRuntime, 'inferPcm' | 'perSliceCliBlocked' | 'waitForStartRetry' | 'runCliExclusive'>;

export type WindowOptions = {
  budget?: RuntimeBudget;
  signal?: AbortSignal;
  /** Uses the command line instead of the server. */
  preferCli?: boolean;
  /** The text is preliminary, so it is only worth a single request to the server. */
  partial?: boolean;
  /**
   * Doesn't try the command line if the server finds no words, because captions can't wait for seconds. A server that is
   * missing or can't start counts as finding no words.
   */
  liveCaptions?: boolean;
  onTrace?: (event: string, fields: Record<string, unknown>) => void;
};

export type TranscribeWindow = (
  pcm: Uint8Array,
  offsetMs: number,
  workDir: string,
  options?: WindowOptions,
) => Promise<TranscriptSegment[]>;

/** Converts times in a part of a recording to those of the whole recording. */
export const shiftSegments = (segments: readonly TranscriptSegment[], offsetMs: number): TranscriptSegment[] =>
  segments.map((segment) => ({
    ...segment,
    startMs: segment.startMs + offsetMs,
    ...(segment.endMs !== undefined && { endMs: segment.endMs + offsetMs }),
  }));

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/**
 * Transcribes short parts of audio. The times of the segments are those of the whole recording. If the server or the
 * tool fails, there are fewer segments, but no error. Only rejects if cancelled, or if the disk doesn't take the audio.
 */
export function createWindowTranscriber(
  server: WindowServer,
  { cliPath, modelPath, cliArgs, run }: Pick<Whisper, 'cliPath' | 'modelPath' | 'cliArgs' | 'run'>,
) {
  const transcribeWindow: TranscribeWindow = async (pcm, offsetMs, workDir, options = {}) => {
    const { preferCli, partial, liveCaptions, signal, budget, onTrace } = options;
    const trace = (path: string, fields: Record<string, unknown>) => onTrace?.('infer_path', { path, ...fields });

    /** Returns null if the request fails. If there is text, the trace names `path` as its source. */
    async function askServer(path: string): Promise<TranscriptSegment[] | null> {
      try {
        const segments = await server.inferPcm(pcm, { live: true, signal });
        if (segments.length) trace(path, { segments: segments.length });
        return shiftSegments(segments, offsetMs);
      } catch (error) {
        signal?.throwIfAborted();
        trace('runtime_error', { message: messageOf(error).slice(0, 120) });
        return null;
      }
    }

    const answer = preferCli ? [] : await askServer('runtime');
    if (answer?.length) return answer;
    const failed = answer === null;
    if (!preferCli && !failed) trace('runtime_empty', { segments: 0 });
    if (partial || (liveCaptions && !failed)) return [];

    if (failed && server.perSliceCliBlocked()) {
      const retried = (await server.waitForStartRetry()) ? await askServer('runtime_retry') : null;
      if (retried?.length) return retried;
      if (server.perSliceCliBlocked()) {
        trace('cli_skipped', { reason: 'server_backoff' });
        return [];
      }
    }

    trace('cli', { reason: failed ? 'runtime_error' : 'resident_empty' });
    const heard = await server.runCliExclusive(() => transcribeWindowCli(pcm, offsetMs, workDir, budget, signal));
    if (heard.length) trace('cli_ok', { segments: heard.length });
    return heard;
  };

  async function transcribeWindowCli(
    pcm: Uint8Array,
    offsetMs: number,
    workDir: string,
    budget?: RuntimeBudget,
    signal?: AbortSignal,
  ): Promise<TranscriptSegment[]> {
    const [cli, model] = [cliPath(), modelPath()];
    if (!cli || !model) return [];
    await mkdir(workDir, { recursive: true, mode: 0o700 });
    const outputBase = join(workDir, `w${offsetMs}-${Date.now()}-${randomUUID().slice(0, 5)}`);
    const wavPath = `${outputBase}.wav`;
    try {
      await writeFile(wavPath, pcmToWav(pcm), { flag: 'wx', mode: 0o600 });
      const limit = { limitMs: CLI_LIMIT_MS, limitMessage: CLI_TIMEOUT };
      return await run(cli, cliArgs(model, wavPath, outputBase, budget), { signal, ...limit })
        .then(() => readFile(`${outputBase}.srt`, 'utf8'))
        .then((subtitles) => shiftSegments(parseSrt(subtitles), offsetMs))
        .catch(() => {
          signal?.throwIfAborted();
          return [];
        });
    } finally {
      await Promise.all(
        ['wav', 'srt', 'txt'].map((type) => rm(`${outputBase}.${type}`, { force: true }).catch(() => {})),
      );
    }
  }

  return { transcribeWindow, transcribeWindowCli };
}
