import { inBackground } from '../core/in-background';
import { readJsonRecord, writeStateFile } from '../core/state-file';

export type KnownEntries = ReturnType<typeof createKnownEntries>;

/**
 * Remembers which entries are known to be in the library of their own account. Only the files of an entry tell whose it
 * is, and opening thousands of them takes minutes on a hard disk. So a start only looks at new entries.
 */
export function createKnownEntries(file: string) {
  let libraries: Record<string, unknown> | null = null;
  const stored = () => {
    libraries ??= readJsonRecord(file) ?? {};
    return libraries;
  };
  return {
    of(library: string): Set<string> {
      const names = stored()[library];
      return new Set(Array.isArray(names) ? (names as string[]) : []);
    },
    keep(library: string, names: Set<string>) {
      const before = this.of(library);
      if (before.size === names.size && [...names].every((name) => before.has(name))) return;
      libraries = { ...stored(), [library]: [...names] };
      inBackground('tavlo: whose recordings are', () => writeStateFile(file, JSON.stringify(libraries)));
    },
    forget() {
      libraries = {};
    },
  };
}
