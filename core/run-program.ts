import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { constants, setPriority } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';

const KEPT_CHARACTERS = 262_144;
/** How long to wait for a killed program to disappear. One that is stuck in a system call must not block the caller. */
const KILL_LIMIT_MS = 2_000;
/** How long to wait for the last output of an ended program. Its own children can hold the output open forever. */
const LAST_OUTPUT_LIMIT_MS = 500;

type ProgramOptions = {
  /** After this time, the program is killed with everything that it has started. By default, there is no limit. */
  limitMs?: number;
  /** Kills the program, like the time limit does, when nobody wants the result any more. */
  signal?: AbortSignal;
  environment?: NodeJS.ProcessEnv;
  folder?: string;
  /** Exit codes that don't mean a failure. All others are logged, unless this is "any". */
  expected?: number[] | 'any';
  /** The program runs with a low priority. */
  isBackground?: boolean;
  /** Nobody waits for the program, so it may take ten times as long while others use the whole processor. */
  isInNoHurry?: boolean;
  /** Called with what the program writes while it runs. */
  onOutput?: (text: string, from: 'stdout' | 'stderr') => void;
  /** Lets the caller write to the program's input while it runs. Called when the program no longer accepts input. */
  onInputError?: (error: Error) => void;
  /** For a program that is a module of ours. Called with the messages that it sends. */
  onMessage?: (message: unknown) => void;
};

export type ProgramResult = {
  /** The exit code; null if the program was killed, 1 if it could not be started. */
  status: number | null;
  /** The last part of what it wrote. */
  stdout: string;
  stderr: string;
  /** Why it could not be started. */
  startError?: Error;
};

export type StartedProgram = {
  pid: number | undefined;
  /** Never rejects. */
  ended: Promise<ProgramResult>;
  /** The program's standard input; null without `onInputError`, and if the program could not be started. */
  input: Writable | null;
  /** Sends a message to a module of ours. If it has ended, the message is lost. */
  send: (message: object) => void;
  /** Kills the program with everything that it has started. */
  end: () => void;
};

/** Part of every Linux system. Kills a program as soon as this process ends, even if this process was killed. */
const SETPRIV = '/usr/bin/setpriv';

/** Whether a program exists. A missing one is started without `setpriv`, so that the system names it in the error. */
function isInstalled(program: string, { PATH = '' }: NodeJS.ProcessEnv): boolean {
  const folders = isAbsolute(program) ? [''] : PATH.split(delimiter);
  return folders.some((folder) => existsSync(join(folder, program)));
}

/** Returns the command that starts a program so that it ends with this process, even if this one is killed. */
export function commandEndingWithParent(
  program: string,
  values: string[],
  environment = process.env,
): [string, ...string[]] {
  if (!existsSync(SETPRIV) || !isInstalled(program, environment)) return [program, ...values];
  return [SETPRIV, '--pdeathsig', 'KILL', '--', program, ...values];
}

/**
 * Lowers the priority of a program, and that of its session: Linux may divide the processor among sessions first, and
 * each program that we start has a session of its own. With the lowest priority, it would take hours beside a program
 * that uses the whole processor, and its priority can't be raised again.
 */
function giveWay(pid: number) {
  setPriority(pid, constants.priority.PRIORITY_BELOW_NORMAL);
  try {
    writeFileSync(`/proc/${pid}/autogroup`, String(constants.priority.PRIORITY_BELOW_NORMAL));
  } catch {
    // This system has no such priorities, or the program has ended.
  }
}

const running = new Set<() => void>();
let endsThemAtExit = false;

/** Kills all programs that were started here, and all that they have started. Called before this process exits. */
export function endRunningPrograms(): void {
  for (const end of running) end();
}

/** Runs a program of the system or one of our own tools until it ends, its time is up, or the caller cancels it. */
export function runProgram(program: string, values: string[], options: ProgramOptions): Promise<ProgramResult> {
  return startProgram(program, values, options).ended;
}

/** The same for a program that keeps running, such as a server, or one that reports until it is ended. */
export function startProgram(program: string, values: string[], options: ProgramOptions = {}): StartedProgram {
  const { limitMs, signal, environment, folder, expected = [0], onOutput, onInputError, onMessage } = options;
  const [command, ...all] = commandEndingWithParent(program, values, environment);
  const result: ProgramResult = { status: null, stdout: '', stderr: '' };
  let child: ChildProcessByStdio<Writable | null, Readable, Readable>;
  try {
    child = spawn(command, all, {
      stdio: [onInputError ? 'pipe' : 'ignore', 'pipe', 'pipe', ...(onMessage ? (['ipc'] as const) : [])],
      windowsHide: true,
      env: environment,
      cwd: folder,
      // A process group of its own, so that its children can be ended with it.
      detached: process.platform !== 'win32',
    }) as typeof child;
    if (options.isBackground && child.pid) setPriority(child.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    if (options.isInNoHurry && child.pid) giveWay(child.pid);
  } catch (error) {
    // Some values are refused at once, such as those with a zero byte.
    const startError = error as Error;
    return {
      pid: undefined,
      ended: Promise.resolve({ ...result, status: 1, startError }),
      input: null,
      send: () => {},
      end: () => {},
    };
  }

  let end = () => {};
  const ended = new Promise<ProgramResult>((resolve) => {
    let lastWait: NodeJS.Timeout | undefined;
    const settle = (status: number | null) => {
      clearTimeout(limit);
      clearTimeout(lastWait);
      signal?.removeEventListener('abort', end);
      running.delete(end);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve({ ...result, status });
    };

    end = () => {
      killGroup(child.pid);
      lastWait ??= setTimeout(settle, KILL_LIMIT_MS, null);
    };
    const limit = limitMs === undefined ? undefined : setTimeout(() => end(), limitMs);
    if (!endsThemAtExit) process.once('exit', endRunningPrograms);
    endsThemAtExit = true;
    running.add(end);
    if (signal?.aborted) end();
    else signal?.addEventListener('abort', end, { once: true });

    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => {
        result[name] = (result[name] + text).slice(-KEPT_CHARACTERS);
        onOutput?.(text, name);
      });
    }
    if (onInputError) child.stdin?.on('error', onInputError);
    if (onMessage) child.on('message', onMessage);
    child.on('error', (startError) => {
      if (child.pid !== undefined) return;
      result.startError = startError;
      settle(1);
    });
    child.on('exit', (status) => {
      clearTimeout(lastWait);
      lastWait = setTimeout(settle, LAST_OUTPUT_LIMIT_MS, status);
    });
    child.on('close', settle);
  });

  void ended.then(({ status, startError, stderr }) => {
    if (expected === 'any' || signal?.aborted || (status !== null && !startError && expected.includes(status))) return;
    const how = startError ? startError.message : status === null ? 'ended before its time' : `ended with ${status}`;
    console.error(`tavlo: ${program} ${how}`, stderr.trim().slice(-400));
  });
  return {
    pid: child.pid,
    ended,
    input: child.stdin,
    send: (message) => child.send(message, () => {}),
    end: () => end(),
  };
}

/** Ends a program that leads a process group of its own, with everything that it has started. */
export function killGroup(pid: number | undefined): void {
  if (pid === undefined) return;
  try {
    process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
  } catch {
    // The program has ended by itself.
  }
}
