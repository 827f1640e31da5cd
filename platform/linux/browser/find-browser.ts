import { accessSync, closeSync, constants, openSync, readSync, realpathSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];
/** Debian's start script slows down every window, so the program itself is started. */
const DEBIAN = { script: '/usr/bin/chromium', program: '/usr/lib/chromium/chromium' };
const SCRIPT_BYTES = 4_096;

export type InstalledBrowser = {
  program: string;
  /** A snap is shut off from much of the system. For example, it can't write to hidden folders in the user's home. */
  isSnap: boolean;
};

/** Returns the installed browsers that can draw our windows, the most promising one first. */
export function findBrowsers(path = process.env.PATH ?? ''): InstalledBrowser[] {
  const folders = path.split(delimiter).filter(Boolean);
  const files = PROGRAMS.flatMap((name) => folders.map((folder) => join(folder, name))).filter(canRun);
  // One browser often has several names.
  const different = [...new Map(files.reverse().map((file) => [realpathSync(file), file])).values()].reverse();
  const found = different.map((file) => ({
    program: file === DEBIAN.script && canRun(DEBIAN.program) ? DEBIAN.program : file,
    isSnap: isSnap(file),
  }));
  return [...found.filter(({ isSnap }) => !isSnap), ...found.filter(({ isSnap }) => isSnap)];
}

export const findBrowser = (path?: string): string | null => findBrowsers(path)[0]?.program ?? null;

function canRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Whether a file is in the folder of the snaps, or is a script that starts a program from there. */
function isSnap(file: string): boolean {
  if (`${file} ${realpathSync(file)}`.includes('/snap/')) return true;
  const start = Buffer.alloc(SCRIPT_BYTES);
  const opened = openSync(file, 'r');
  readSync(opened, start);
  closeSync(opened);
  return start.toString('latin1').startsWith('#!') && start.includes('/snap/bin/chromium');
}
