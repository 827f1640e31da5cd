import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

type System = { platform?: string; env?: NodeJS.ProcessEnv; home?: string };

/** Where programs keep their files for one user of the computer. */
export function applicationDataFolder({
  platform = process.platform,
  env = process.env,
  home = homedir(),
}: System = {}) {
  if (platform === 'win32') return env.APPDATA || join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return join(home, 'Library', 'Application Support');
  return env.XDG_CONFIG_HOME || join(home, '.config');
}

/** The user's Videos folder, which has another name in many languages. */
export function videosFolder({ platform = process.platform, env = process.env, home = homedir() }: System = {}) {
  if (platform === 'darwin') return join(home, 'Movies');
  if (platform === 'win32') return join(home, 'Videos');
  return namedFolder('XDG_VIDEOS_DIR', 'Videos', { env, home });
}

/**
 * A folder from which other programs can read a file. On Linux, sandboxed programs can't see hidden folders like that
 * of our own data, but most browsers can see the user's downloads.
 */
export function folderForOthers(
  userData: string,
  { platform = process.platform, env = process.env, home = homedir() }: System = {},
) {
  return platform === 'linux' ? namedFolder('XDG_DOWNLOAD_DIR', 'Downloads', { env, home }) : userData;
}

function namedFolder(name: string, otherwise: string, { env, home }: { env: NodeJS.ProcessEnv; home: string }) {
  const named = env[name] || userDirectory(name, { env, home });
  // If the desktop names the home folder itself, there is no such folder.
  return named && join(named, '.') !== join(home, '.') ? named : join(home, otherwise);
}

/** One line of the desktop's `user-dirs.dirs`: `XDG_VIDEOS_DIR="$HOME/Vidéos"`. */
function userDirectory(name: string, { env, home }: { env: NodeJS.ProcessEnv; home: string }) {
  try {
    const text = readFileSync(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
    const value = new RegExp(`^\\s*${name}="(.*)"\\s*$`, 'm').exec(text)?.[1] ?? '';
    const path = value.replace(/^\$HOME(?=\/|$)/, home).replace(/\\(.)/g, '$1');
    return path.startsWith('/') ? path : '';
  } catch {
    return '';
  }
}
