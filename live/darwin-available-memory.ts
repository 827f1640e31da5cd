import { totalmem } from 'node:os';
import { runProgram } from '../core/run-program';

export type DarwinMemorySnapshot = ReturnType<typeof snapshotFromVmStat> & { memorystatusLevel: number | null };

/**
 * Reads how much memory macOS could give to a program, counted as in Activity Monitor: "free" memory alone leaves out
 * what the system can reclaim. For the log of live transcription; null on other systems.
 */
export async function readDarwinAvailableMemory(platform = process.platform): Promise<DarwinMemorySnapshot | null> {
  if (platform !== 'darwin') return null;
  const [pages, level] = await Promise.all([
    runProgram('/usr/bin/vm_stat', [], { limitMs: 5000 }),
    runProgram('/usr/sbin/sysctl', ['-n', 'kern.memorystatus_level'], { limitMs: 2000 }),
  ]);
  if (pages.status !== 0) return null;
  const memorystatusLevel = level.status === 0 ? Number.parseInt(level.stdout, 10) : Number.NaN;
  return {
    ...snapshotFromVmStat(pages.stdout, totalmem()),
    memorystatusLevel: Number.isFinite(memorystatusLevel) ? memorystatusLevel : null,
  };
}

export function snapshotFromVmStat(text: string, totalBytes: number) {
  const pageBytes = Number(/page size of (\d+) bytes/.exec(text)?.[1] ?? 4096);
  const bytes = (label: string) => Number(new RegExp(`${label}:\\s+(\\d+)`).exec(text)?.[1] ?? 0) * pageBytes;
  const freeBytes = bytes('Pages free');
  const activeBytes = bytes('Pages active');
  const inactiveBytes = bytes('Pages inactive');
  const speculativeBytes = bytes('Pages speculative');
  const wiredBytes = bytes('Pages wired down');
  const compressedBytes = bytes('Pages occupied by compressor');
  const purgeableBytes = bytes('Pages purgeable');
  const appBytes = Math.max(0, activeBytes + inactiveBytes + speculativeBytes - purgeableBytes);
  const cachedBytes = inactiveBytes + purgeableBytes + speculativeBytes;
  return {
    pageBytes,
    totalBytes,
    freeBytes,
    activeBytes,
    inactiveBytes,
    speculativeBytes,
    wiredBytes,
    compressedBytes,
    purgeableBytes,
    appBytes,
    cachedBytes,
    availableBytes: freeBytes + cachedBytes,
    availableFromUsed: Math.max(0, totalBytes - (appBytes + wiredBytes + compressedBytes)),
  };
}
