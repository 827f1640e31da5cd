import type { MurriBridge } from '../app/operations';

declare global {
  interface Window {
    /** Defined by the page script that runs before the bundle; missing when the page is open in some other browser. */
    readonly murri?: MurriBridge;
  }
}

const POLL_MS = 50;
const POLLS = 40;

export const hasBridge = () => window.murri !== undefined;

/** The window's way into the main process. Screens are only drawn once it is there. */
export function bridge(): MurriBridge {
  if (!window.murri) throw new Error('This page has no connection to Tavlo.');
  return window.murri;
}

/** Looks for a late bridge for two seconds and then gives up. The returned function stops looking. */
export function waitForBridge(found: () => void) {
  let polls = 0;
  const timer = setInterval(() => {
    polls += 1;
    if (hasBridge()) found();
    if (hasBridge() || polls === POLLS) clearInterval(timer);
  }, POLL_MS);
  return () => clearInterval(timer);
}
