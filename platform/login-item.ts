import type { Platform, PlatformName } from '.';

/** Marks a start by the login item on Windows, where there is no other way to tell. */
export const HIDDEN_LAUNCH_ARG = '--open-as-hidden';

function readOpenAtLoginPreference(stored: Record<string, unknown>): boolean | undefined {
  return 'openAtLogin' in stored ? Boolean(stored.openAtLogin) : undefined;
}

/** On until the user turns it off. */
export function resolveOpenAtLogin(stored: Record<string, unknown>): boolean {
  return readOpenAtLoginPreference(stored) ?? true;
}

type Launch = { args: string[]; platform: PlatformName; openedHidden: () => boolean };

/** Whether to start with a hidden main window, which the user can open from the tray. */
export function launchHidden({ args, platform, openedHidden }: Launch): boolean {
  return args.includes(HIDDEN_LAUNCH_ARG) || (platform === 'darwin' && openedHidden());
}

type LoginItem = {
  openAtLogin: boolean;
  platform: PlatformName;
  /** Sets the system's login item. Missing if the system has none. */
  set?: NonNullable<Platform['loginItem']>['set'];
  /** How the program is started. */
  command: string[];
};

type LoginItemResult = { ok: true; skipped?: 'linux' } | { ok: false; reason: 'unsupported' };

export function syncLoginItem({ openAtLogin, platform, set, command }: LoginItem): LoginItemResult {
  if (platform === 'linux') return { ok: true, skipped: 'linux' };
  if (!set) return { ok: false, reason: 'unsupported' };
  const hiddenStart = platform === 'win32' && openAtLogin ? [HIDDEN_LAUNCH_ARG] : [];
  try {
    set({ openAtLogin, hidden: openAtLogin, command: [...command, ...hiddenStart] });
    return { ok: true };
  } catch {
    return { ok: false, reason: 'unsupported' };
  }
}
