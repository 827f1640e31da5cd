import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Platform } from '../index';
import { HIDDEN_LAUNCH_ARG } from '../login-item';

/** An entry of the desktop's autostart folder. */
export function createLoginItem({
  folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart'),
  launchedWith = process.argv,
} = {}): Platform['loginItem'] {
  const file = join(folder, 'tavlo.desktop');
  return {
    set({ openAtLogin, hidden, command }) {
      if (!openAtLogin) return rmSync(file, { force: true });
      const line = (hidden ? [...command, HIDDEN_LAUNCH_ARG] : command).map(quoted).join(' ');
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, `[Desktop Entry]\nType=Application\nName=Tavlo\nExec=${line}\nTerminal=false\n`);
    },
    openedHidden: () => launchedWith.includes(HIDDEN_LAUNCH_ARG),
  };
}

/** Quoted for a desktop entry, which is read twice: as a text with escapes, then as a command line with quotes. */
function quoted(value: string): string {
  const inQuotes = value.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${inQuotes.replaceAll('\\', '\\\\')}"`;
}
