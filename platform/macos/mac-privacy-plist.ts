import * as fs from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { moduleFolder } from '../../core/folders';

/**
 * macOS denies a program the screen, microphone and camera if its `Info.plist` doesn't say what they are for. An
 * installed build has these entries. For a run from the checkout, they are added to the bundle that runs us.
 */
const USAGE: Record<string, string> = {
  NSScreenCaptureUsageDescription: 'Tavlo captures your screen or a window when you record.',
  NSAudioCaptureUsageDescription: 'Tavlo records system audio when you include it in a take.',
  NSMicrophoneUsageDescription: 'Tavlo records your microphone when you include it in a take.',
  NSCameraUsageDescription: 'Tavlo uses your camera for the webcam overlay.',
};

const BRAND: Record<string, string> = {
  CFBundleName: 'Tavlo',
  CFBundleDisplayName: 'Tavlo',
  NSUserNotificationAlertStyle: 'alert',
};

type Files = Pick<typeof fs, 'existsSync' | 'readFileSync' | 'writeFileSync'>;

const END = /\s*<\/dict>\s*<\/plist>\s*$/;

/** Adds the missing entries to a property list. Returns whether it changed. */
function ensure(path: string, platform: string = process.platform, files: Files = fs): boolean {
  if (platform !== 'darwin' || !path || !files.existsSync(path)) return false;
  const before = files.readFileSync(path, 'utf8');
  if (!before.includes('<plist') || !END.test(before)) return false;

  let text = before;
  const missing = Object.entries(USAGE).filter(([key]) => !before.includes(`<key>${key}</key>`));
  for (const [key, value] of Object.entries(BRAND)) {
    const entry = new RegExp(`(<key>${key}</key>\\s*<string>)([^<]*)(</string>)`);
    if (entry.test(text)) text = text.replace(entry, `$1${value}$3`);
    else missing.push([key, value]);
  }
  if (missing.length) {
    const entries = missing.map(([key, value]) => `\t<key>${key}</key>\n\t<string>${value}</string>\n`);
    text = text.replace(END, () => `\n${entries.join('')}</dict>\n</plist>\n`);
  }
  if (text === before) return false;
  files.writeFileSync(path, text);
  return true;
}

/**
 * Returns the `Info.plist` of the bundle that runs us, if it is part of the checkout. A program that is installed
 * elsewhere must not be changed, because that would break its signature.
 */
export function runningAppInfoPlist(executable = process.execPath, checkout = dirname(dirname(moduleFolder))): string {
  return executable.startsWith(checkout + sep) ? join(dirname(dirname(executable)), 'Info.plist') : '';
}

type Run = { packaged: boolean; path?: string; platform?: string; files?: Files; iconFile?: string };

export function ensureRunningApp({ packaged, platform = process.platform, files = fs, ...run }: Run): boolean {
  const { path = runningAppInfoPlist(), iconFile = join(moduleFolder, 'icon.icns') } = run;
  if (packaged || platform !== 'darwin' || !path) return false;
  try {
    const changed = ensure(path, platform, files);
    copyIcon(path, iconFile, files);
    return changed;
  } catch (error) {
    console.error('mac privacy plist', error);
    return false;
  }
}

function copyIcon(path: string, iconFile: string, files: Files) {
  const resources = join(dirname(path), 'Resources');
  if (!files.existsSync(path) || !files.existsSync(iconFile) || !files.existsSync(resources)) return;
  const icon = files.readFileSync(iconFile);
  const named = /<key>CFBundleIconFile<\/key>\s*<string>([\w. -]+)<\/string>/.exec(
    files.readFileSync(path, 'utf8'),
  )?.[1];
  const bundleIcon = named ? [named.endsWith('.icns') ? named : `${named}.icns`] : [];
  for (const name of new Set([...bundleIcon, 'AppIcon.icns', 'icon.icns'])) {
    const target = join(resources, name);
    if (!files.existsSync(target) || !icon.equals(files.readFileSync(target))) files.writeFileSync(target, icon);
  }
}
