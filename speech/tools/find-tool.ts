import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

export type ToolRole = 'cli' | 'server' | 'stream';

/** Below this size a file is hardly the tool itself; it is taken when there is nothing better. */
const MIN_WHISPER_BIN = 64 * 1024;

/** What each tool can be called, the best name first. */
export function toolNames(role: ToolRole, platform: string): string[] {
  const names = {
    cli: platform === 'win32' ? ['whisper-cli', 'main'] : ['whisper-cli', 'whisper-cpp', 'main'],
    server: ['whisper-server'],
    stream: ['tavlo-transcribe-stream'],
  }[role];
  return platform === 'win32' ? names.map((name) => `${name}.exe`) : names;
}

/** Programs of the Homebrew package manager, which a program started from the dock doesn't have in its PATH. */
export const homebrewFolders = (platform: string): string[] =>
  platform === 'win32' ? [] : ['/opt/homebrew/bin', '/usr/local/bin', '/home/linuxbrew/.linuxbrew/bin'];

/** All files below a folder, each folder's own before those of its subfolders. What cannot be read is left out. */
function* filesBelow(folder: string): Generator<{ name: string; path: string; size: number }> {
  let entries: Dirent[] = [];
  try {
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return;
  }
  for (const { name } of entries) {
    const path = join(folder, name);
    const found = statSync(path, { throwIfNoEntry: false });
    if (found?.isFile()) yield { name, path, size: found.size };
  }
  // A linked folder can lead anywhere, and back here.
  for (const entry of entries) if (entry.isDirectory()) yield* filesBelow(join(folder, entry.name));
}

/** The tool in a folder or below it: by the best name that is there in full size, else the best name; '' for none. */
export function findBinaryIn(folder: string, names: string[], minBytes = MIN_WHISPER_BIN): string {
  const found = [...filesBelow(folder)].filter(({ name }) => names.includes(name));
  const inOrder = names.flatMap((wanted) => found.filter(({ name }) => name === wanted));
  return (inOrder.find(({ size }) => size >= minBytes) ?? inOrder[0])?.path ?? '';
}

/** The file in the first of the folders that has it, or below it; '' for none. */
export function findFileIn(folders: string[], name: string): string {
  for (const folder of folders) {
    for (const file of filesBelow(folder)) if (file.name === name) return file.path;
  }
  return '';
}

/** The first of the names in the first folder that has one; '' for none. */
export function findExactly(folders: string[], names: string[]): string {
  return folders.flatMap((folder) => names.map((name) => join(folder, name))).find(existsSync) ?? '';
}

/** Where the system itself would look. The folder in which we happen to run is no place for programs. */
export const searchPath = (path = ''): string[] => path.split(delimiter).filter(isAbsolute);
