import type { MurriBridge } from '../app/operations';

declare global {
  interface Window {
    /** Defined by the preload script. Missing when the page is open in another browser. */
    readonly murri?: MurriBridge;
  }
}

const POLL_MS = 50;
const POLLS = 40;

export const hasBridge = () => window.murri !== undefined;

/** The window's connection to the main process. Screens are only rendered once it exists. */
export function bridge(): MurriBridge {
  if (!window.murri) throw new Error('This page has no connection to Tavlo.');
  return window.murri;
}

/** Checks for a late bridge for two seconds and then gives up. Returns a function that stops the checks. */
export function waitForBridge(found: () => void) {
  let polls = 0;
  const timer = setInterval(() => {
    polls += 1;
    if (hasBridge()) found();
    if (hasBridge() || polls === POLLS) clearInterval(timer);
  }, POLL_MS);
  return () => clearInterval(timer);
}
