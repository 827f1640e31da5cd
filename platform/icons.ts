import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { moduleFolder } from '../core/folders';
import type { Pictures, PlatformName } from '.';

const APP_ICONS: Record<PlatformName, string[]> = {
  darwin: ['icon.icns', 'icon.png'],
  win32: ['icon.ico', 'icon.png'],
  linux: ['icon.png', 'icon.ico'],
};

async function firstThatDecodes(names: string[], pictures: Pictures, folder: string) {
  for (const name of names) {
    const path = join(folder, name);
    if (existsSync(path) && !(await pictures.fromFile(path)).empty) return path;
  }
  return null;
}

/** Returns the first icon file that can be decoded. If there is none, returns the path of `icon.png` anyway. */
export async function appIcon(platform: PlatformName, pictures: Pictures, folder = moduleFolder) {
  return (await firstThatDecodes(APP_ICONS[platform], pictures, folder)) ?? join(folder, 'icon.png');
}

export async function trayIcon(platform: PlatformName, pictures: Pictures, folder = moduleFolder) {
  const names = platform === 'darwin' ? ['trayTemplate.png', 'tray.png'] : ['tray.png'];
  return (await firstThatDecodes(names, pictures, folder)) ?? (await appIcon(platform, pictures, folder));
}

export function notificationIconPath(folder = moduleFolder) {
  const found = ['icon.png', 'icon.icns'].find((name) => existsSync(join(folder, name)));
  return join(folder, found ?? 'icon.png');
}
