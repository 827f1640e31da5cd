import type { XClient } from 'x11';
import { reply } from '../x11/x-link';
import { readProperty, STRING, WM_NAME } from '../x11/x-properties';

const LOOKS_AGAIN_MS = 100;

/**
 * Gives a window of another program a name that the browser can find it by. Desktops show the other of a window's two
 * names, so nobody sees it. Answers how to take it back, or false when the window is gone.
 */
export async function nameForCapture(X: XClient, id: number, name: string): Promise<(() => void) | false> {
  const exists = await reply((answered) => X.GetGeometry(id, answered)).catch(() => null);
  if (!exists) return false;
  let before = await readProperty(X, id, WM_NAME);
  const rename = (to: string | Buffer) => X.ChangeProperty(0, id, WM_NAME, STRING, 8, to, () => true);
  // A program that changes its title meanwhile overwrites ours.
  const insist = async () => {
    const now = await readProperty(X, id, WM_NAME);
    if (now.toString('latin1') === name) return;
    before = now;
    rename(name);
  };
  rename(name);
  await X.sync();
  const timer = setInterval(insist, LOOKS_AGAIN_MS);
  return () => {
    clearInterval(timer);
    rename(before);
  };
}
