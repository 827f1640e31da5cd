import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

export type ToolRole = 'cli' | 'server' | 'stream';

/** A smaller file is probably not the tool itself, and is only used if there is nothing better. */
const MIN_WHISPER_BIN = 64 * 1024;

/** Returns the names that a tool may have, the best one first. */
export function toolNames(role: ToolRole, platform: string): string[] {
  const names = {
    cli: platform === 'win32' ? ['whisper-cli', 'main'] : ['whisper-cli', 'whisper-cpp', 'main'],
    server: ['whisper-server'],
    stream: ['tavlo-transcribe-stream'],
  }[role];
  return platform === 'win32' ? names.map((name) => `${name}.exe`) : names;
}

/**
 * Returns the program folders of the Homebrew package manager. They aren't in the PATH of a program that was started
 * from the Dock.
 */
export const homebrewFolders = (platform: string): string[] =>
  platform === 'win32' ? [] : ['/opt/homebrew/bin', '/usr/local/bin', '/home/linuxbrew/.linuxbrew/bin'];

/** Lists all files in a folder and its subfolders, those of the folder itself first. Skips what can't be read. */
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
  // Links to folders aren't followed, because they may lead anywhere, even back here.
  for (const entry of entries) if (entry.isDirectory()) yield* filesBelow(join(folder, entry.name));
}

/**
 * Returns the path of a tool in a folder or below it, or an empty string. Prefers files of full size, then better
 * names.
 */
export function findBinaryIn(folder: string, names: string[], minBytes = MIN_WHISPER_BIN): string {
  const found = [...filesBelow(folder)].filter(({ name }) => names.includes(name));
  const inOrder = names.flatMap((wanted) => found.filter(({ name }) => name === wanted));
  return (inOrder.find(({ size }) => size >= minBytes) ?? inOrder[0])?.path ?? '';
}

/** Returns the path of a file in the first folder that has it, also in subfolders, or an empty string. */
export function findFileIn(folders: string[], name: string): string {
  for (const folder of folders) {
    for (const file of filesBelow(folder)) if (file.name === name) return file.path;
  }
  return '';
}

/** Returns the path of the first of the names in the first folder that has any of them, or an empty string. */
export function findFirstExisting(folders: string[], names: string[]): string {
  return folders.flatMap((folder) => names.map((name) => join(folder, name))).find(existsSync) ?? '';
}

/**
 * Returns the folders in which the system looks for programs. Relative ones are left out, because they depend on the
 * current folder.
 */
export const searchPath = (path = ''): string[] => path.split(delimiter).filter(isAbsolute);
