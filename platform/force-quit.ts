import { trayLabel } from '../core/hotkeys';
import type { StartedProgram } from '../core/run-program';
import type { PlatformName, Shortcuts } from '.';
import {
  endLeftOverHelper,
  ensureHelper,
  forgetHelper,
  type HelperOptions,
  startHelper,
} from './macos/force-quit-helper';

export { killTree } from './kill-tree';

/**
 * As a last resort, one chord ends the program and everything it has started. On macOS, a helper process listens for
 * the chord, so that it works even while our main process hangs. On other systems, and until the helper is running, it
 * is an ordinary shortcut.
 */

export function accelerator(platform: PlatformName): string {
  return platform === 'darwin' ? 'Command+Alt+Shift+Q' : 'Control+Alt+Shift+Q';
}

export function menuLabel(platform: PlatformName): string {
  return platform === 'darwin'
    ? 'Force Quit   Cmd+Option+Shift+Q'
    : trayLabel('Force Quit', accelerator(platform), platform);
}

export type ForceQuitOptions = HelperOptions & {
  platform: PlatformName;
  /** The process to end. */
  pid: number;
  shortcuts: Pick<Shortcuts, 'register' | 'unregister'>;
  fire: () => void;
};

export type ForceQuitHandle = {
  child: StartedProgram | null;
  /** The chord is registered as an ordinary shortcut. */
  fallback: boolean;
  /** Output of the helper that is not a whole line yet. */
  buffer: string;
  /** The helper listens for the chord. */
  armed: boolean;
  stopped: boolean;
  opts: ForceQuitOptions;
};

export function arm(opts: ForceQuitOptions): ForceQuitHandle {
  const handle = { child: null, fallback: false, buffer: '', armed: false, stopped: false, opts };
  registerFallback(opts, handle);
  if (opts.platform === 'darwin') launchHelper(handle).catch(() => registerFallback(opts, handle));
  return handle;
}

export function stop(handle: ForceQuitHandle): void {
  if (handle.stopped) return;
  handle.stopped = true;
  unregisterFallback(handle);
  handle.child?.end();
  if (handle.opts.platform === 'darwin') forgetHelper(handle.opts.userDataFolder);
}

function registerFallback({ shortcuts, platform, fire }: ForceQuitOptions, handle: ForceQuitHandle): void {
  if (handle.fallback || handle.stopped) return;
  handle.fallback = true;
  const asked = (async () => shortcuts.register(accelerator(platform), fire))();
  asked.then(
    (held) => {
      if (!held) handle.fallback = false;
    },
    () => {
      handle.fallback = false;
    },
  );
}

function unregisterFallback(handle: ForceQuitHandle) {
  if (handle.fallback) handle.opts.shortcuts.unregister(accelerator(handle.opts.platform));
  handle.fallback = false;
}

async function launchHelper(handle: ForceQuitHandle) {
  const { opts } = handle;
  const { userDataFolder, pid } = opts;
  const program = await ensureHelper(opts);
  if (!program) return;
  await endLeftOverHelper(userDataFolder);
  if (handle.stopped) return;
  unregisterFallback(handle);
  const child = startHelper(program, {
    userDataFolder,
    pid,
    onOutput: (text) => takeHelperOutput(handle, text, opts),
  });
  handle.child = child;
  await child.ended;
  handle.child = null;
  if (!handle.armed) registerFallback(opts, handle);
}

function takeHelperOutput(handle: ForceQuitHandle, text: string, opts: ForceQuitOptions): void {
  const lines = (handle.buffer + text).split('\n');
  handle.buffer = lines.pop() ?? '';
  for (const line of lines.map((written) => written.trim())) {
    if (line === 'armed') {
      handle.armed = true;
      unregisterFallback(handle);
    } else if (line === 'hotkey-failed') {
      handle.armed = false;
      registerFallback(opts, handle);
    }
  }
}
