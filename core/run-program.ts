import { type ChildProcess, spawn } from 'node:child_process';

const KEPT_CHARACTERS = 262_144;
/** How long a killed program may take to be really gone. */
const KILL_LIMIT_MS = 2_000;

export type ProgramResult = {
  /** The exit code; null when the program was ended before its time, 1 when it could not be started. */
  status: number | null;
  stdout: string;
  stderr: string;
  /** Why it could not be started. */
  startError?: Error;
};

const running = new Set<ChildProcess>();

/**
 * Runs a program to its end, to the time limit or until the signal says that nobody wants its result any more. Never
 * rejects; keeps the last part of what the program wrote.
 */
export function runProgram(
  program: string,
  parameters: string[],
  limitMs: number,
  signal?: AbortSignal,
): Promise<ProgramResult> {
  const ended = new Promise<ProgramResult>((resolve) => {
    const result: ProgramResult = { status: null, stdout: '', stderr: '' };
    const child = spawn(program, parameters, {
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      signal,
      killSignal: 'SIGKILL',
    });
    running.add(child);

    let timer = setTimeout(() => {
      child.kill('SIGKILL');
      // Its files can only be removed once it is gone, but a program stuck in the system must not hold us up.
      timer = setTimeout(() => finish(null), KILL_LIMIT_MS);
    }, limitMs);
    function finish(status: number | null) {
      clearTimeout(timer);
      running.delete(child);
      resolve({ ...result, status });
    }

    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8');
      child[name].on('data', (text: string) => {
        result[name] = (result[name] + text).slice(-KEPT_CHARACTERS);
      });
    }
    child.on('error', (error) => {
      if (child.pid !== undefined) return;
      result.startError = error;
      finish(1);
    });
    child.on('close', finish);
  });
  return ended.catch((startError: Error) => ({ status: 1, stdout: '', stderr: '', startError }));
}

/** For the moment before the program exits: none of the programs started here may outlive it. */
export function endRunningPrograms(): void {
  for (const child of running) child.kill('SIGKILL');
}
