import { chmodSync, copyFileSync, mkdirSync, readdirSync, renameSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';

const isSharedLibrary = (name: string) => /\.(dll|dylib|metallib|so(\.\d+)*)$/i.test(name);

/** Returns the names of the libraries in the folder of a tool. */
export function sharedLibrariesIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter(isSharedLibrary);
  } catch {
    return [];
  }
}

/** Copies a program file to its place in a single step, because a tool counts as ready as soon as it exists. */
export function placeProgramFile(source: string, target: string): void {
  mkdirSync(dirname(target), { recursive: true });
  copyFileSync(source, `${target}.new`);
  chmodSync(`${target}.new`, 0o755);
  renameSync(`${target}.new`, target);
}

/** Copies the libraries of a tool. Call this before copying the tool, or an incomplete install would look complete. */
export function placeLibraries(from: string, to: string): void {
  for (const name of sharedLibrariesIn(from)) placeProgramFile(join(from, name), join(to, name));
}

/** Returns the environment for a tool that has its libraries in these folders. */
export function libraryEnvironment(folders: string[], inherited: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const variables = ['PATH', 'DYLD_LIBRARY_PATH', 'DYLD_FALLBACK_LIBRARY_PATH', 'LD_LIBRARY_PATH'];
  const extended = variables.map((name) => [name, [...folders, inherited[name]].filter(Boolean).join(delimiter)]);
  return { ...inherited, ...Object.fromEntries(extended) };
}
