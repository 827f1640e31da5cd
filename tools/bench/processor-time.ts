import { readdirSync, readFileSync } from 'node:fs';

/** The kernel counts processor time in hundredths of a second. */
const TICK_MS = 10;

type Process = { parent: number; ticks: number };

function readProcess(pid: number): Process | null {
  try {
    // The name of the process ends with the last bracket, and may contain anything.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').pop()?.split(' ') ?? [];
    // The time of the process itself, and of its children that have ended.
    return { parent: Number(fields[1]), ticks: fields.slice(11, 15).reduce((sum, field) => sum + Number(field), 0) };
  } catch {
    return null;
  }
}

function withAllBelow(root: number): [pid: number, found: Process][] {
  const processes = new Map<number, Process>();
  for (const name of readdirSync('/proc')) {
    const found = /^\d+$/.test(name) && readProcess(Number(name));
    if (found) processes.set(Number(name), found);
  }
  const isBelowRoot = (pid: number): boolean =>
    pid === root || (processes.has(pid) && isBelowRoot(processes.get(pid)?.parent ?? 0));
  return [...processes].filter(([pid]) => isBelowRoot(pid));
}

/** Returns the processor time that a process and all its descendants have used so far, in milliseconds. */
export const processorTimeMs = (root: number) =>
  withAllBelow(root).reduce((sum, [, { ticks }]) => sum + ticks * TICK_MS, 0);

/** Returns the memory that they use now, in megabytes. Memory that they share counts once. */
export const memoryMb = (root: number) =>
  withAllBelow(root).reduce((sum, [pid]) => {
    const [, kilobytes = 0] = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8')) ?? [];
    return sum + Number(kilobytes) / 1024;
  }, 0);
