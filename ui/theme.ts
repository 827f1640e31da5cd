import { hasBridge } from './bridge';

/** The window doesn't wait longer than this for the theme if the main process is slow to answer. */
const THEME_WAIT_MS = 400;

export function applyDarkMode(on: boolean) {
  document.documentElement.classList.toggle('theme-dark', on);
}

/** For windows that lie over the user's screen, where nothing may be painted behind their content. */
export function makeWindowTransparent() {
  for (const element of [document.documentElement, document.body, document.getElementById('root')]) {
    if (element) element.style.background = 'transparent';
  }
}

/** Applies the theme from the saved settings. If they arrive in time, this happens before the first rendering. */
export async function applySavedTheme() {
  if (!hasBridge()) return;
  const applied = window.murri?.getSettings().then(
    ({ darkMode }) => applyDarkMode(darkMode === true),
    () => {}, // The theme stays light.
  );
  await Promise.race([applied, new Promise((resolve) => setTimeout(resolve, THEME_WAIT_MS))]);
}
