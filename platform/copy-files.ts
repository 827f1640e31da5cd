import { runProgram } from '../core/run-program';
import { userError } from '../core/user-error';
import type { PlatformName } from './index';

const SCRIPT_LIMIT_MS = 10_000;

type Command = { program: string; values: string[]; limitMs?: number };

/** Returns commands that put files on the clipboard of macOS or Windows, the best one first. Linux has its own way. */
export function copyFilesCommands(platform: PlatformName, paths: string[]): Command[] {
  if (platform === 'win32') {
    const list = paths.map(powershellPath).join(',');
    const hidden = ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden'];
    return [{ program: 'powershell.exe', values: [...hidden, '-Command', `Set-Clipboard -Path ${list}`] }];
  }
  if (platform !== 'darwin') return [];
  const files = paths.map((path) => `POSIX file "${path.replace(/["\\]/g, '\\$&')}"`);
  const listOf = (items: string[]) => (items.length === 1 ? items[0] : `{${items.join(', ')}}`);
  const finder = `tell application "Finder" to set the clipboard to ${listOf(files.map((file) => `(${file} as alias)`))}`;
  const pasteboard = `ObjC.import('AppKit');
    const board = $.NSPasteboard.generalPasteboard;
    board.clearContents;
    const files = ${JSON.stringify(paths)}.map((path) => $.NSURL.fileURLWithPath(path));
    if (!board.writeObjects($(files))) throw new Error('refused');`;
  return [
    ['-l', 'JavaScript', '-e', pasteboard],
    ['-e', finder],
    ['-e', `set the clipboard to ${listOf(files)}`],
  ].map((values) => ({ program: 'osascript', values, limitMs: SCRIPT_LIMIT_MS }));
}

/** Escapes a path for PowerShell, which ends a string at any kind of single quote and treats brackets as a pattern. */
const powershellPath = (path: string) => `'${path.replace(/[`[\]]/g, '`$&').replace(/['‘’‚‛]/g, '$&$&')}'`;

export async function copyFilesWithScripts(platform: PlatformName, paths: string[]): Promise<void> {
  for (const { program, values, limitMs } of copyFilesCommands(platform, paths)) {
    if ((await runProgram(program, values, { limitMs })).status === 0) return;
  }
  throw userError('CLIPBOARD_UNAVAILABLE', 'The clipboard is not available.');
}
