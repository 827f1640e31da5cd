import { runProgram } from '../../core/run-program';

const COMMAND_LIMIT_MS = 5000;

/** Returns the memory that `vm_stat` lists as inactive, purgeable or speculative, which programs can have. */
export function parseVmStat(text: string): number {
  const pageSize = Number(/page size of (\d+) bytes/.exec(text)?.[1] ?? 0);
  const pages = ['inactive', 'purgeable', 'speculative'].map((kind) =>
    Number(new RegExp(String.raw`^Pages ${kind}:\s+(\d+)`, 'm').exec(text)?.[1] ?? 0),
  );
  return pageSize * pages.reduce((sum, count) => sum + count, 0);
}

/** The memory that macOS doesn't count as free although programs can have it; 0 on other systems. */
export async function reclaimableBytes(platform: string = process.platform): Promise<number> {
  if (platform !== 'darwin') return 0;
  return parseVmStat((await runProgram('/usr/bin/vm_stat', [], { limitMs: COMMAND_LIMIT_MS })).stdout);
}
