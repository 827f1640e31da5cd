import { hasBridge } from './bridge';

/** A main process that is slow to answer must not keep the window empty. */
const THEME_WAIT_MS = 400;

export function applyDarkMode(on: boolean) {
  document.documentElement.classList.toggle('theme-dark', on);
}

/** For windows that lie over the user's screen: nothing behind their screens may paint. */
export function makeWindowTransparent() {
  for (const element of [document.documentElement, document.body, document.getElementById('root')]) {
    if (element) element.style.background = 'transparent';
  }
}

/** Takes the theme from the saved settings, in time for the first drawing whenever they answer as they should. */
export async function applySavedTheme() {
  if (!hasBridge()) return;
  const applied = window.murri?.getSettings().then(
    ({ darkMode }) => applyDarkMode(darkMode === true),
    () => {}, // light it stays
  );
  await Promise.race([applied, new Promise((resolve) => setTimeout(resolve, THEME_WAIT_MS))]);
}
