import { chmodSync, copyFileSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

const isSharedLibrary = (name: string) => /\.(dll|dylib|metallib|so(\.\d+)*)$/i.test(name);

/** The names of the libraries that lie beside a tool. */
export function sharedLibrariesIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter(isSharedLibrary);
  } catch {
    return [];
  }
}

/** Puts a copy of a program file in its place in one step, because a tool that is there counts as ready. */
export function placeProgramFile(source: string, target: string): void {
  mkdirSync(dirname(target), { recursive: true });
  copyFileSync(source, `${target}.new`);
  chmodSync(`${target}.new`, 0o755);
  renameSync(`${target}.new`, target);
}

/** The libraries first: half an install must not look like a whole one. */
export function placeLibraries(from: string, to: string): void {
  for (const name of sharedLibrariesIn(from)) placeProgramFile(join(from, name), join(to, name));
}

/** The environment for a tool whose libraries lie in these folders. */
export function libraryEnvironment(folders: string[], inherited: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const variables = ['PATH', 'DYLD_LIBRARY_PATH', 'DYLD_FALLBACK_LIBRARY_PATH', 'LD_LIBRARY_PATH'];
  const extended = variables.map((name) => [name, [...folders, inherited[name]].filter(Boolean).join(delimiter)]);
  return { ...inherited, ...Object.fromEntries(extended) };
}
