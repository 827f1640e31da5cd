import { spawn } from 'node:child_process';
import { inBackground } from '../core/in-background';
import { userError } from '../core/user-error';

let openAddress: (address: string) => unknown = openWithSystem;

/** Inside the program the platform layer opens addresses; on its own this module asks the system itself. */
export function configure(given: { openAddress: (address: string) => unknown }) {
  openAddress = given.openAddress;
}

/** Opens a web page in the user's browser, whichever that is, without waiting for it. */
export function openInChrome(address: unknown): void {
  if (typeof address !== 'string' || !/^https?:\/\//i.test(address)) {
    throw userError('INVALID_LINK', 'Cannot open link: URL is missing or invalid.');
  }
  inBackground('tavlo: open link', () => openAddress(address));
}

/** No command interpreter ever reads the address: it is always one argument of its own. */
export function openerCommand(address: string, platform: string = process.platform): [string, ...string[]] {
  if (platform === 'darwin') return ['open', address];
  if (platform === 'win32') return ['rundll32.exe', 'url.dll,FileProtocolHandler', address];
  // The shell ends at once and leaves the opener to the system. As a child of ours, the browser it starts would die
  // with us in a forced quit.
  return ['sh', '-c', '"$@" >/dev/null 2>&1 &', 'sh', 'xdg-open', address];
}

export function openWithSystem(address: string): void {
  const [command, ...args] = openerCommand(address);
  const opener = spawn(command, args, { detached: true, stdio: 'ignore' });
  opener.on('error', (error) => console.error('tavlo: open link', error));
  opener.unref();
}
