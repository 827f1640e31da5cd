import { inBackground } from '../core/in-background';
import { readJsonRecord, writeStateFile } from '../core/state-file';

export type KnownEntries = ReturnType<typeof createKnownEntries>;

/**
 * The entries that are known to lie in the library of their own account. Whose one is stands in its files, and opening
 * thousands takes minutes on a hard disk: a start looks only at what has come since the last one.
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
