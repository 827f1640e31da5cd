const SEEN = 'murri.screenshotNoticeSeen';

/** Returns whether this is the first meeting screenshot on this computer, and remembers that there was one. */
export function isFirstScreenshot() {
  try {
    const first = localStorage.getItem(SEEN) !== '1';
    localStorage.setItem(SEEN, '1');
    return first;
  } catch {
    return true;
  }
}
