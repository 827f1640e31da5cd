import { existsSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { runProgram } from '../../core/run-program';
import { userError } from '../../core/user-error';

export type ToolRun = {
  environment?: NodeJS.ProcessEnv;
  /** Called with each percentage that the tool prints. */
  onPercent?: (percent: number) => void;
  limitMs?: number;
  /** The error message if the tool exceeds its time limit. */
  limitMessage?: string;
  signal?: AbortSignal;
  /** Runs the tool with a low priority. It may take much longer then, also by the time limit. */
  isInNoHurry?: boolean;
};

type ToolOutput = { stdout: string; stderr: string };

export const INSTALL_TIMEOUT_MESSAGE = 'Preparing transcription timed out. Check your network and try again.';

/** No tool prints this much. Without a limit, one that repeats itself forever would fill the memory. */
const MOST_OUTPUT = 32 * 1024 * 1024;

/** By how much others can slow down a tool in no hurry if they use the whole processor. */
const SLOWED_DOWN = 10;

/**
 * Runs a speech tool and resolves to its whole output. Rejects with the reason of the signal if cancelled, and with
 * `limitMessage` after the time limit. If the tool fails, the error has its message and its `exitCode`.
 */
export async function runTool(program: string, values: string[], run: ToolRun = {}): Promise<ToolOutput> {
  const { environment, onPercent, limitMessage = INSTALL_TIMEOUT_MESSAGE, signal, isInNoHurry } = run;
  const limitMs = run.limitMs && run.limitMs * (isInNoHurry ? SLOWED_DOWN : 1);
  signal?.throwIfAborted();
  if (!existsSync(program)) throw userError('TOOL_MISSING', `Missing ${basename(program)}.`);
  const output: ToolOutput = { stdout: '', stderr: '' };
  const givenUp = new AbortController();
  const timer = limitMs && setTimeout(() => givenUp.abort(userError('TOOL_TIMEOUT', limitMessage)), limitMs);
  const ending = signal ? AbortSignal.any([signal, givenUp.signal]) : givenUp.signal;
  const { status, startError } = await runProgram(program, values, {
    environment,
    folder: dirname(program),
    signal: ending,
    isInNoHurry,
    // The caller gets the error, so it needn't be logged.
    expected: 'any',
    onOutput: (text, from) => {
      output[from] += text;
      if (output[from].length > MOST_OUTPUT) {
        givenUp.abort(userError('TOOL_FAILED', `${basename(program)} does not stop writing.`));
      }
      // Recognised text follows its time in brackets. It is skipped, because it may contain percentages itself.
      const percent = onPercent && /^(?!\[).*?(\d+(?:\.\d+)?)\s*%/m.exec(text)?.[1];
      if (percent) onPercent(Number(percent));
    },
  });
  if (timer) clearTimeout(timer);
  ending.throwIfAborted();
  if (startError) throw startError;
  if (status === 0) return output;
  const said = (output.stderr || output.stdout || `${basename(program)} failed${exitText(status)}`).trim().slice(-800);
  throw Object.assign(new Error(said), { exitCode: status });
}

/** Formats an exit code. Those of Windows are large numbers, which are documented in hexadecimal. */
function exitText(status: number | null): string {
  if (status === null) return '';
  const code = status >>> 0;
  return ` (exit ${status}${code > 255 ? `, 0x${code.toString(16).toUpperCase()}` : ''})`;
}
