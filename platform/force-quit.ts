import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';
import { trayLabel } from '../core/hotkeys';
import { runProgram, type StartedProgram, startProgram } from '../core/run-program';
import type { PlatformName, Shortcuts } from '.';

/**
 * The last resort: one chord ends the program with everything it started. On a Mac a small program of its own holds
 * the chord, so that it works while our main process hangs; it is compiled on first use from the source that comes
 * with us. Everywhere else, and until that helper is there, the chord is an ordinary shortcut.
 */

const HELPER = 'force-quit-mac';
const QUICK_ANSWER_MS = 1000;
const COMPILE_LIMIT_MS = 120_000;

export function accelerator(platform: PlatformName): string {
  return platform === 'darwin' ? 'Command+Alt+Shift+Q' : 'Control+Alt+Shift+Q';
}

export function menuLabel(platform: PlatformName): string {
  return platform === 'darwin'
    ? 'Force Quit   Cmd+Option+Shift+Q'
    : trayLabel('Force Quit', accelerator(platform), platform);
}

/** The output of a program that answers at once; null when it failed. */
function ask(program: string, ...values: string[]): string | null {
  const { status, stdout } = spawnSync(program, values, { encoding: 'utf8', timeout: QUICK_ANSWER_MS });
  return status === 0 ? stdout : null;
}

type KillHooks = {
  platform?: string;
  ownPid?: number;
  kill?: (pid: number, signal: 'SIGKILL') => unknown;
  start?: typeof spawn;
};

/** Ends a process and all below it: children before their parents, so that nobody is left to start them again. */
export function killTree(rootPid: number | string, hooks: KillHooks = {}): void {
  const { platform = process.platform, ownPid = process.pid, kill = process.kill, start = spawn } = hooks;
  const root = Number(rootPid);
  // 0 and below stand for whole groups of processes, -1 for everything the user runs.
  if (!Number.isInteger(root) || root <= 1) return;
  if (platform === 'win32') {
    start('taskkill', ['/F', '/T', '/PID', String(root)], { windowsHide: true, stdio: 'ignore' }).on('error', () => {});
    return;
  }
  const found = new Set<number>();
  const waiting = [root];
  for (let pid = waiting.pop(); pid !== undefined; pid = waiting.pop()) {
    if (found.has(pid)) continue;
    found.add(pid);
    const children = (ask('pgrep', '-P', String(pid)) ?? '').split(/\s+/).map(Number);
    waiting.push(...children.filter((child) => child > 0 && child !== ownPid));
  }
  for (const pid of [...found].reverse()) {
    try {
      kill(pid, 'SIGKILL');
    } catch {
      // Already gone.
    }
  }
}

export type ForceQuitOptions = {
  platform: PlatformName;
  userDataFolder: string;
  /** The process to end. */
  pid: number;
  shortcuts: Pick<Shortcuts, 'register' | 'unregister'>;
  fire: () => void;
  readSource?: () => Promise<string>;
  /** Answers the exit code. */
  compile?: (source: string, program: string) => Promise<number | null>;
};

export type ForceQuitHandle = {
  child: StartedProgram | null;
  /** The chord is registered as an ordinary shortcut. */
  fallback: boolean;
  /** Output of the helper that is not a whole line yet. */
  buffer: string;
  /** The helper holds the chord. */
  armed: boolean;
  stopped: boolean;
  opts: ForceQuitOptions;
};

export function arm(opts: ForceQuitOptions): ForceQuitHandle {
  const handle = { child: null, fallback: false, buffer: '', armed: false, stopped: false, opts };
  registerFallback(opts, handle);
  if (opts.platform === 'darwin') {
    ensureBinary(opts)
      .then((program) => program && !handle.stopped && launchHelper(program, handle))
      .catch(() => registerFallback(opts, handle));
  }
  return handle;
}

export function stop(handle: ForceQuitHandle): void {
  if (handle.stopped) return;
  handle.stopped = true;
  unregisterFallback(handle);
  handle.child?.end();
  try {
    // Without waiting: the program is about to exit.
    if (handle.opts.platform === 'darwin') rmSync(pidFile(handle.opts), { force: true });
  } catch {
    // The next start looks whose number it is.
  }
}

export function registerFallback({ shortcuts, platform, fire }: ForceQuitOptions, handle: ForceQuitHandle): void {
  if (handle.fallback || handle.stopped) return;
  handle.fallback = true;
  const asked = (async () => shortcuts.register(accelerator(platform), fire))();
  asked.then(
    (held) => {
      if (!held) handle.fallback = false;
    },
    () => {
      handle.fallback = false;
    },
  );
}

function unregisterFallback(handle: ForceQuitHandle) {
  if (handle.fallback) handle.opts.shortcuts.unregister(accelerator(handle.opts.platform));
  handle.fallback = false;
}

const pidFile = ({ userDataFolder }: ForceQuitOptions) => join(userDataFolder, `${HELPER}.pid`);

/** The compiled helper; empty when this Mac has no compiler. Compiled once for each version of the source. */
async function ensureBinary(opts: ForceQuitOptions): Promise<string> {
  const { userDataFolder, compile = compileHelper } = opts;
  const { readSource = () => readFile(join(moduleFolder, `${HELPER}.c`), 'utf8') } = opts;
  const program = join(userDataFolder, HELPER);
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

function launchHelper(program: string, handle: ForceQuitHandle) {
  const { opts } = handle;
  endLeftOver(opts);
  unregisterFallback(handle);
  const child = startProgram(program, [String(opts.pid)], {
    expected: 'any',
    onOutput: (text, from) => from === 'stdout' && takeHelperOutput(handle, text, opts),
  });
  handle.child = child;
  try {
    if (child.pid) writeFileSync(pidFile(opts), String(child.pid));
  } catch {
    // Only the next start would use it, to end a helper that was left over.
  }
  void child.ended.then(() => {
    handle.child = null;
    if (!handle.armed) registerFallback(opts, handle);
  });
}

/** A helper of an earlier run would keep the chord from ours. Its number may belong to another program by now. */
function endLeftOver(opts: ForceQuitOptions) {
  try {
    const pid = Number(readFileSync(pidFile(opts), 'utf8'));
    if (pid > 0 && ask('ps', '-p', String(pid), '-o', 'comm=')?.includes(HELPER)) process.kill(pid, 'SIGKILL');
  } catch {
    // None was left.
  }
}

export function takeHelperOutput(handle: ForceQuitHandle, text: string, opts: ForceQuitOptions): void {
  const lines = (handle.buffer + text).split('\n');
  handle.buffer = lines.pop() ?? '';
  for (const line of lines.map((written) => written.trim())) {
    if (line === 'armed') {
      handle.armed = true;
      unregisterFallback(handle);
    } else if (line === 'hotkey-failed') {
      handle.armed = false;
      registerFallback(opts, handle);
    }
  }
}
