import { spawnSync } from 'node:child_process';
import { startProgram } from '../core/run-program';

const ANSWER_LIMIT_MS = 1_000;

type KillHooks = {
  platform?: string;
  ownPid?: number;
  kill?: (pid: number, signal: 'SIGKILL') => unknown;
};

/**
 * Ends a process and all its descendants. Children come before their parents, because the program also ends itself this
 * way and must come last.
 */
export function killTree(rootPid: number | string, hooks: KillHooks = {}): void {
  const { platform = process.platform, ownPid = process.pid, kill = process.kill } = hooks;
  const root = Number(rootPid);
  // 0 and below stand for whole groups of processes, -1 for everything the user runs.
  if (!Number.isInteger(root) || root <= 1) return;
  if (platform === 'win32') {
    startProgram('taskkill', ['/F', '/T', '/PID', String(root)], { expected: 'any' });
    return;
  }
  const found = new Set<number>();
  const waiting = [root];
  for (let pid = waiting.pop(); pid !== undefined; pid = waiting.pop()) {
    if (found.has(pid)) continue;
    found.add(pid);
    waiting.push(...childrenOf(pid).filter((child) => child !== ownPid));
  }
  for (const pid of [...found].reverse()) {
    try {
      kill(pid, 'SIGKILL');
    } catch {
      // Already gone.
    }
  }
}

/** Runs synchronously, because the event loop may hang when the user has to force the program to quit. */
function childrenOf(pid: number): number[] {
  const { status, stdout } = spawnSync('pgrep', ['-P', String(pid)], { encoding: 'utf8', timeout: ANSWER_LIMIT_MS });
  return status === 0
    ? stdout
        .split(/\s+/)
        .map(Number)
        .filter((child) => child > 0)
    : [];
}
