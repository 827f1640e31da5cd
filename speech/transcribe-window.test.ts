import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Whisper } from './tools/whisper';
import { createWindowTranscriber, type WindowOptions } from './transcribe-window';
import type { TranscriptSegment } from './transcript-segment';

const folder = mkdtempSync(join(tmpdir(), 'windows-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** Returns a fake command line whose arguments are the paths of its files. */
const commandLineThat = (run: Whisper['run']) => ({
  cliPath: () => '/whisper-cli',
  modelPath: () => '/model',
  cliArgs: (_model: string, wav: string, output: string) => [wav, output],
  run,
});

const heard = [{ startMs: 100, endMs: 900, text: 'From the server.' }];
const failure = new Error('socket hang up');

/** Transcribes with a server that gives these answers in turn, and a command line that always returns text. */
async function transcribed(answers: (TranscriptSegment[] | Error)[], options: WindowOptions, startsAgain = false) {
  let serverIsDown = answers[0] === failure && answers.length > 1;
  const server = {
    inferPcm: async () => {
      const answer = answers.shift() ?? [];
      if (answer instanceof Error) throw answer;
      return answer;
    },
    perSliceCliBlocked: () => serverIsDown,
    waitForStartRetry: async () => {
      serverIsDown = !startsAgain;
      return startsAgain;
    },
    runCliExclusive: <Result>(work: () => Promise<Result>) => work(),
  };
  const run: Whisper['run'] = async (_, [wav = '', output]) => {
    expect(existsSync(wav)).toBe(true);
    writeFileSync(`${output}.srt`, '1\n00:00:00,100 --> 00:00:00,900\nFrom the command line.\n');
    return { stdout: '', stderr: '' };
  };
  const paths: unknown[] = [];
  const onTrace = (_: string, { path }: Record<string, unknown>) => paths.push(path);
  const { transcribeWindow } = createWindowTranscriber(server, commandLineThat(run));
  const segments = await transcribeWindow(new Uint8Array(320), 5000, join(folder, 'new'), { ...options, onTrace });
  return [segments.map(({ startMs, text }) => `${startMs} ${text}`).join(), ...paths];
}

const server = '5100 From the server.';
const commandLine = '5100 From the command line.';

test.each([
  ['the server hears something', [heard], {}, false, [server, 'runtime']],
  ['the server hears nothing', [[]], {}, false, [commandLine, 'runtime_empty', 'cli', 'cli_ok']],
  ['captions don’t wait for the command line', [[]], { liveCaptions: true }, false, ['', 'runtime_empty']],
  ['text that may still change is requested only once', [failure], { partial: true }, false, ['', 'runtime_error']],
  ['the request fails', [failure], { liveCaptions: true }, false, [commandLine, 'runtime_error', 'cli', 'cli_ok']],
  ['the server restarts', [failure, heard], {}, true, [server, 'runtime_error', 'runtime_retry']],
  ["the server doesn't restart", [failure, heard], {}, false, ['', 'runtime_error', 'cli_skipped']],
  ['the command line is preferred', [heard], { preferCli: true }, false, [commandLine, 'cli', 'cli_ok']],
])('transcribes a window: %s', async (_, answers, options, startsAgain, outcome) => {
  expect(await transcribed([...answers], options, startsAgain)).toEqual(outcome);
});

test('returns no text if the tool fails, rejects if cancelled, and deletes the audio in both cases', async () => {
  const cancelling = new AbortController();
  const run: Whisper['run'] = async (_program, _values, { signal } = {}) => {
    if (signal) cancelling.abort(new Error('A recording begins.'));
    throw new Error('exit 1');
  };
  const { transcribeWindowCli } = createWindowTranscriber({} as never, commandLineThat(run));
  expect(await transcribeWindowCli(new Uint8Array(320), 0, folder)).toEqual([]);
  const cancelled = transcribeWindowCli(new Uint8Array(320), 0, folder, undefined, cancelling.signal);
  await expect(cancelled).rejects.toThrow('A recording begins.');
  expect(readdirSync(folder, { recursive: true })).toEqual(['new']);
});
