import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { moduleFolder } from '../../core/folders';
import { runProgram, type StartedProgram, startProgram } from '../../core/run-program';

/**
 * A small program that holds the force-quit chord in a process of its own, so that it works while ours hangs. Its source
 * comes with us and is compiled on the user's Mac, once for each version.
 */

const NAME = 'force-quit-mac';
const COMPILE_LIMIT_MS = 120_000;
const ANSWER_LIMIT_MS = 1_000;

export type HelperOptions = {
  userDataFolder: string;
  readSource?: () => Promise<string>;
  /** Answers the exit code. */
  compile?: (source: string, program: string) => Promise<number | null>;
};

const pidFile = (userDataFolder: string) => join(userDataFolder, `${NAME}.pid`);

/** The compiled program; empty when this Mac has no compiler. */
export async function ensureHelper({
  userDataFolder,
  readSource = () => readFile(join(moduleFolder, `${NAME}.c`), 'utf8'),
  compile = compileHelper,
}: HelperOptions): Promise<string> {
  const program = join(userDataFolder, NAME);
  const stamp = `${program}.stamp`;
  const source = await readSource();
  if (existsSync(program) && (await readFile(stamp, 'utf8').catch(() => null)) === source) return program;

  await mkdir(userDataFolder, { recursive: true, mode: 0o700 });
  await writeFile(`${program}.c`, source);
  const code = await compile(`${program}.c`, program);
  if (code !== 0) console.warn('tavlo: force-quit hotkey unavailable');
  if (code !== 0 || !existsSync(program)) return '';
  await writeFile(stamp, source);
  return program;
}

async function compileHelper(source: string, program: string): Promise<number | null> {
  // Without the developer tools, calling the compiler would open a window that asks the user to install them.
  const script = 'xcode-select -p && exec clang -O2 -framework Carbon -o "$1" "$2"';
  const run = await runProgram('sh', ['-c', script, 'sh', program, source], {
    limitMs: COMPILE_LIMIT_MS,
    expected: 'any',
  });
  return run.status;
}

/** Starts it for the process that it is to end. */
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
    // Only the next start would use it, to end a helper that was left over.
  }
  return helper;
}

/** A helper of an earlier run would keep the chord from ours. Its number may belong to another program by now. */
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
    // None was left.
  }
}

/** Without waiting: the program is about to exit. */
export function forgetHelper(userDataFolder: string): void {
  try {
    rmSync(pidFile(userDataFolder), { force: true });
  } catch {
    // The next start looks whose number it is.
  }
}
