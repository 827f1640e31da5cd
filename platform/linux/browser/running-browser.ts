import { readlinkSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';

/** The same time that a browser waits for the first one when it is started a second time. */
const ANSWERS_WITHIN_MS = 20_000;
const TAKEN = 'ACK';

/**
 * Sends a command line to a running browser, as if the browser had been started again with it. The browser listens on a
 * socket, and its profile has a link to that. Resolves to whether the browser has accepted the command.
 */
export function tellRunningBrowser(profileFolder: string, command: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const path = socketOf(profileFolder);
    if (!path) return resolve(false);
    let answer = '';
    const socket = connect(path, () => socket.end(['START', profileFolder, ...command].join('\0')));
    socket.setTimeout(ANSWERS_WITHIN_MS, () => socket.destroy());
    socket.on('data', (text) => {
      answer += text;
    });
    socket.on('error', () => {});
    socket.on('close', () => resolve(answer === TAKEN));
  });
}

/**
 * Returns the browser's socket if it belongs to this user. It is in the folder for temporary files, where another user
 * could have replaced a socket that is gone.
 */
function socketOf(profileFolder: string): string | null {
  try {
    const path = readlinkSync(join(profileFolder, 'SingletonSocket'));
    return statSync(path).uid === process.getuid?.() ? path : null;
  } catch {
    return null;
  }
}
