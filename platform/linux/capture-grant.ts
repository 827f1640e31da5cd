import { randomBytes } from 'node:crypto';
import { copyFileSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { CaptureSource } from '../index';
import type { Monitor } from './displays';
import type { HostWindows } from './host-windows';

const FOUND_WITHIN_MS = 15_000;
/** The browser says that it captures a moment after the picture is there. */
const NOTICE_WITHIN_MS = 3_000;

export type CaptureGrant = {
  /** For the browser process that captures: nobody is there to choose from its list. */
  readonly flags: string[];
  /** Before the page asks; null when the source is gone. */
  begin(): Promise<CaptureSource['kind'] | null>;
  /** When the page has its picture, or was refused. */
  end(): void;
};

/** Lets one window capture one source without a question. */
export function grantCapture(source: CaptureSource, monitors: Monitor[], hosts: HostWindows): CaptureGrant {
  const name = `tavlo-${randomBytes(8).toString('hex')}`;
  const id = source.id.split(':')[1] ?? '';
  let finish = () => {};

  return {
    // The flags for screens go by English words.
    flags: [source.kind === 'window' ? `--auto-select-window-capture-source-by-title=${name}` : screenFlag(), '--lang=en-US'],

    async begin() {
      finish();
      const undoName = source.kind === 'window' ? await hosts.nameForCapture(Number(id), name) : () => {};
      if (!undoName) return null;
      const showNotices = hosts.hideNotices();
      const late = setTimeout(() => finish(), FOUND_WITHIN_MS);
      finish = () => {
        finish = () => {};
        clearTimeout(late);
        undoName();
        setTimeout(showNotices, NOTICE_WITHIN_MS).unref();
      };
      return source.kind;
    },
    end: () => finish(),
  };

  function screenFlag(): string {
    const index = monitors.findIndex(({ atom }) => String(atom) === id);
    if (monitors.length < 2 || index < 0) return '--auto-select-screen-capture-source';
    return `--auto-select-desktop-capture-source=Screen ${index + 1}`;
  }
}

/**
 * Each profile of the browser gives microphones and cameras ids of its own. The recorder is told which one the user
 * chose in another window, so it must know them by the same ids.
 */
export function shareDeviceIds(fromProfile: string, toProfile: string) {
  const [from, to] = [join(fromProfile, 'Default'), join(toProfile, 'Default')];
  mkdirSync(to, { recursive: true, mode: 0o700 });
  try {
    const files = readdirSync(from).filter((file) => file.startsWith('MediaDeviceSalts'));
    for (const file of files) copyFileSync(join(from, file), join(to, file));
  } catch {
    // Without them the recorder opens the default devices.
  }
}
