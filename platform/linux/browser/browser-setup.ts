import { existsSync, mkdirSync, readlinkSync, rmdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { ORIGIN_HOST } from '../../pages/origin';
import { applicationDataFolder } from '../../system-folders';
import { forgetZoom } from './page-zoom';

/** An address at which nothing listens. */
const NOBODY = 'http://127.0.0.1:1';
const ENOUGH_SHARED_MEMORY = 512 * 1024 * 1024;

export type BrowserSetup = {
  /** The port of the local origin, which the browser reaches under a fixed name. */
  port: number;
  scale: number;
  languages: string;
  inWayland: boolean;
  softwareDrawing?: boolean;
};

/** Sets the variables by which the browser decides whether to ask the desktop or the X server for a screen. */
export function browserEnvironment({ inWayland }: Pick<BrowserSetup, 'inWayland'>): NodeJS.ProcessEnv {
  const { WAYLAND_DISPLAY = 'wayland-0', ...others } = process.env;
  return inWayland
    ? { ...others, WAYLAND_DISPLAY, XDG_SESSION_TYPE: 'wayland' }
    : { ...others, XDG_SESSION_TYPE: 'x11' };
}

/** The flags for a browser that draws our windows. */
export function browserFlags({ port, scale, languages, softwareDrawing }: BrowserSetup): string[] {
  return [
    `--host-resolver-rules=MAP ${ORIGIN_HOST}:80 127.0.0.1:${port}`,
    // Otherwise, at each start, the browser asks Google whether somebody is signed in there, and for updates, which are
    // turned off. A resolver rule for Google's host names isn't enough, because a proxy looks them up by itself.
    `--gaia-url=${NOBODY}`,
    `--component-updater=url-source=${NOBODY}`,
    '--ozone-platform=x11',
    '--class=Tavlo',
    `--force-device-scale-factor=${scale}`,
    `--accept-lang=${languages}`,
    '--window-position=-10000,-10000',
    '--window-size=400,300',
    '--autoplay-policy=no-user-gesture-required',
    // Recorder windows must keep working while nobody can see them.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    '--disable-features=Translate,MediaRouter,HardwareMediaKeyHandling,GlobalMediaControls,AutofillServerCommunication,NetworkTimeServiceQuerying',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    '--no-default-browser-check',
    '--no-first-run',
    '--noerrdialogs',
    '--password-store=basic',
    // Without this flag, every window shows a warning about the others.
    '--test-type',
    // The sandbox does not work for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(softwareDrawing ? ['--disable-gpu', '--disable-gpu-compositing'] : []),
    ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
  ];
}

/** Containers often have too little shared memory for a browser. */
function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm');
    return bavail * bsize < ENOUGH_SHARED_MEMORY;
  } catch {
    return true;
  }
}

/** Removes the socket that a killed browser has left behind. It is in a folder of its own among the temporary files. */
function removeLeftSocket(profileFolder: string) {
  try {
    const folder = dirname(readlinkSync(join(profileFolder, 'SingletonSocket')));
    for (const name of ['SingletonSocket', 'SingletonCookie']) rmSync(join(folder, name), { force: true });
    // Fails if there is anything else in the folder, because then it is not the browser's.
    rmdirSync(folder);
  } catch {
    // There was no socket, or it was deleted with the other temporary files.
  }
}

/** Prepares a profile. Options for which there is no flag are written to its settings before the first use. */
export function prepareProfile(folder: string) {
  removeLeftSocket(folder);
  // After a crash, these files can prevent the browser from starting. They belong to no running browser, because only
  // one instance of the program gets here.
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie'])
    rmSync(join(folder, name), { force: true });
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return forgetZoom(file);
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const settings = {
    // Otherwise the browser draws a title bar with its own menu into some desktops' windows.
    browser: { custom_chrome_frame: false },
    credentials_enable_service: false,
    autofill: { credit_card_enabled: false, profile_enabled: false },
    translate: { enabled: false },
  };
  writeFileSync(file, JSON.stringify(settings), { mode: 0o600 });
}

/** The folder in which the browser may cache our pages. */
export const cacheFolder = (profileFolder: string) => join(profileFolder, 'interface');

/**
 * Removes the cache of earlier versions, which also had unencrypted pictures of recordings in it. It is in the
 * browser's usual place: in the profile, or in the user's cache folder if the profile is in the folder for settings.
 */
export async function removeEarlierCache(profileFolder: string) {
  const { XDG_CACHE_HOME = join(homedir(), '.cache') } = process.env;
  const inSettings = relative(applicationDataFolder(), profileFolder);
  const places = [profileFolder, ...(inSettings.startsWith('..') ? [] : [join(XDG_CACHE_HOME, inSettings)])];
  for (const place of places) await rm(join(place, 'Default', 'Cache'), { recursive: true, force: true });
}
