import { existsSync, mkdirSync, readlinkSync, rmdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { ORIGIN_HOST } from '../../pages/origin';
import { applicationDataFolder } from '../../system-folders';
import { forgetZoom } from './page-zoom';

/** Where nothing listens. */
const NOBODY = 'http://127.0.0.1:1';
const ENOUGH_SHARED_MEMORY = 512 * 1024 * 1024;

export type BrowserSetup = {
  /** Where the local origin listens; the browser reaches it under its fixed name. */
  port: number;
  scale: number;
  languages: string;
  inWayland: boolean;
  softwareDrawing?: boolean;
};

/** By these the browser decides whether it asks the desktop for a screen, or takes it from the X server. */
export function browserEnvironment({ inWayland }: Pick<BrowserSetup, 'inWayland'>): NodeJS.ProcessEnv {
  const { WAYLAND_DISPLAY = 'wayland-0', ...others } = process.env;
  return inWayland
    ? { ...others, WAYLAND_DISPLAY, XDG_SESSION_TYPE: 'wayland' }
    : { ...others, XDG_SESSION_TYPE: 'x11' };
}

/** What turns a browser into the one that draws our windows. */
export function browserFlags({ port, scale, languages, softwareDrawing }: BrowserSetup): string[] {
  return [
    `--host-resolver-rules=MAP ${ORIGIN_HOST}:80 127.0.0.1:${port}`,
    // Else each start asks Google whether somebody is signed in there, and for updates that are switched off. A rule for
    // its names wouldn't do: a proxy looks them up by itself.
    `--gaia-url=${NOBODY}`,
    `--component-updater=url-source=${NOBODY}`,
    '--ozone-platform=x11',
    '--class=Tavlo',
    `--force-device-scale-factor=${scale}`,
    `--accept-lang=${languages}`,
    '--window-position=-10000,-10000',
    '--window-size=400,300',
    '--autoplay-policy=no-user-gesture-required',
    // Recorder windows go on working while nobody sees them.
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
    // Without this one, a warning about the others lies across every window.
    '--test-type',
    // The sandbox does not work for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(softwareDrawing ? ['--disable-gpu', '--disable-gpu-compositing'] : []),
    ...(sharedMemoryIsSmall() ? ['--disable-dev-shm-usage'] : []),
  ];
}

/** Containers often have too little of it for a browser. */
function sharedMemoryIsSmall(): boolean {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm');
    return bavail * bsize < ENOUGH_SHARED_MEMORY;
  } catch {
    return true;
  }
}

/** A browser that is killed leaves its socket, in a folder of its own among the temporary files. */
function removeLeftSocket(profileFolder: string) {
  try {
    const folder = dirname(readlinkSync(join(profileFolder, 'SingletonSocket')));
    for (const name of ['SingletonSocket', 'SingletonCookie']) rmSync(join(folder, name), { force: true });
    // With anything else in it, it is no such folder.
    rmdirSync(folder);
  } catch {
    // There was none, or it has gone with the other temporary files.
  }
}

/** What has no flag is a setting of the profile, written before its first use. */
export function prepareProfile(folder: string) {
  removeLeftSocket(folder);
  // Left by a crash, they can keep the browser from starting. Only one copy of the program gets here.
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

/** Where the browser keeps what it may of our pages. */
export const cacheFolder = (profileFolder: string) => join(profileFolder, 'interface');

/**
 * Earlier versions had it keep pictures of recordings as well, in plain, and in its usual place: with the profile, or in
 * the user's folder for caches if the profile lies among the settings of programs.
 */
export async function removeEarlierCache(profileFolder: string) {
  const { XDG_CACHE_HOME = join(homedir(), '.cache') } = process.env;
  const inSettings = relative(applicationDataFolder(), profileFolder);
  const places = [profileFolder, ...(inSettings.startsWith('..') ? [] : [join(XDG_CACHE_HOME, inSettings)])];
  for (const place of places) await rm(join(place, 'Default', 'Cache'), { recursive: true, force: true });
}
