import { readlinkSync, statSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';

/** As long as a browser that is started a second time waits for the first one. */
const ANSWERS_WITHIN_MS = 20_000;
const TAKEN = 'ACK';

/**
 * Tells a running browser to do what it would be told by starting it once more with these parameters. It hears that on a
 * socket, which its profile leads to. Answers whether it has taken that on.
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

/** It lies in the folder for temporary files, where somebody else could have taken the place of one that is gone. */
function socketOf(profileFolder: string): string | null {
  try {
    const path = readlinkSync(join(profileFolder, 'SingletonSocket'));
    return statSync(path).uid === process.getuid?.() ? path : null;
  } catch {
    return null;
  }
}
