import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { runProgram, type StartedProgram, startProgram } from '../../core/run-program';
import { compiledHelper, compileWith } from './compiled-helper';

/** A small program that listens for the force-quit chord in its own process, so that it works while ours hangs. */

const NAME = 'force-quit-mac';
const ANSWER_LIMIT_MS = 1_000;

export type HelperOptions = {
  userDataFolder: string;
  readSource?: () => Promise<string>;
  /** Resolves to the exit code. */
  compile?: (source: string, program: string) => Promise<number | null>;
};

const pidFile = (userDataFolder: string) => join(userDataFolder, `${NAME}.pid`);

/** The compiled program; empty when this Mac has no compiler. */
export async function ensureHelper({
  userDataFolder,
  readSource,
  compile = (source, program) => compileWith('clang -O2 -framework Carbon -o "$2" "$1"', source, program),
}: HelperOptions): Promise<string> {
  const program = await compiledHelper({ name: NAME, extension: 'c', userDataFolder, readSource, compile });
  if (!program) console.warn('tavlo: force-quit hotkey unavailable');
  return program;
}

/** Starts the helper, which ends the process `pid` when the chord is pressed. */
export function startHelper(
  program: string,
  { userDataFolder, pid, onOutput }: { userDataFolder: string; pid: number; onOutput: (text: string) => void },
): StartedProgram {
  const helper = startProgram(program, [String(pid)], {
    expected: 'any',
    onOutput: (text, from) => from === 'stdout' && onOutput(text),
  });
  try {
    if (helper.pid) writeFileSync(pidFile(userDataFolder), String(helper.pid));
  } catch {
    // Only the next start needs the file, to end a helper that is still running.
  }
  return helper;
}

/**
 * Ends the helper of an earlier run, which would keep the chord from ours. Its process ID may belong to another program
 * by now, so the name is checked.
 */
export async function endLeftOverHelper(userDataFolder: string): Promise<void> {
  try {
    const pid = Number(readFileSync(pidFile(userDataFolder), 'utf8'));
    if (!(pid > 0)) return;
    const { stdout } = await runProgram('ps', ['-p', String(pid), '-o', 'comm='], {
      limitMs: ANSWER_LIMIT_MS,
      expected: 'any',
    });
    if (stdout.includes(NAME)) process.kill(pid, 'SIGKILL');
  } catch {
    // No helper is left.
  }
}

/** Runs synchronously, because the program is about to exit. */
export function forgetHelper(userDataFolder: string): void {
  try {
    rmSync(pidFile(userDataFolder), { force: true });
  } catch {
    // The next start checks which program has this ID.
  }
}
