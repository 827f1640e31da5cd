import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../core/folders';

/** The pages that Tavlo itself serves to the user's browser: before a web address, and around a sign-in. */

/** A browser tab stores its mark under this name and sends it back in the address, so that we recognise the tab. */
export const TAB_MARK = 'tavlo-tab';

export function escapeHtml(text: string) {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');
}

let logo: string | undefined;

function logoMark() {
  if (logo === undefined) {
    try {
      logo = readFileSync(join(resourcesFolder, 'icons', 'murri-logo.svg'), 'utf8');
    } catch {
      logo = '';
    }
  }
  return logo;
}

/** The page that the browser shows at the end. */
export function doneHtml({
  title = "You're connected",
  message = 'You can close this window now.',
}: {
  title?: string;
  message?: string;
} = {}): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} — Tavlo</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #141625; color: #f5f8ff;
    font: 16px/1.5 Inter, "Segoe UI", system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(26rem, calc(100vw - 2rem)); padding: 2.5rem 2rem; text-align: center;
    background: #1d2036; border: 1px solid #2c3052; border-radius: 20px; box-shadow: 0 24px 60px #0006; }
  svg { width: 72px; height: 72px; border-radius: 50%; }
  h1 { margin: 1.25rem 0 .5rem; font-size: 1.5rem; line-height: 1.25; overflow-wrap: anywhere; }
  p { margin: 0; color: #b9c3d9; overflow-wrap: anywhere; }
</style>
</head>
<body><main>${logoMark()}<h1>${escapeHtml(title)}</h1><p>${escapeHtml(message)}</p></main></body>
</html>`;
}

const scriptPage = (script: string) => `<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>Tavlo</title><style>body { background: #141625 }</style></head>
<body><script>${script}</script></body>
</html>`;

/**
 * Returns a page that forwards the browser to an address. The page's script requests the address, which is given out
 * only once. The address isn't in the page itself, because some desktops also fetch the page before the browser does,
 * and not on the browser's command line, because other users can read that.
 */
export function startHtml(): string {
  return scriptPage(`
  fetch(location.href, { method: 'POST' }).then(async (answer) => {
    if (!answer.ok) return document.write(await answer.text());
    const { address, mark } = await answer.json();
    sessionStorage.setItem('${TAB_MARK}', mark);
    location.replace(address);
  });
`);
}

/**
 * The first page for a browser that returns from a sign-in. It repeats the request with what browsers don't send to a
 * server: values that some providers put behind the `#`, and the mark of the tab.
 */
export function hashBridgeHtml(): string {
  return scriptPage(`
  const given = new URLSearchParams(location.hash.slice(1));
  const address = new URL(location.href);
  for (const name of ['access_token', 'refresh_token', 'code', 'state', 'error', 'error_description', 'expires_in', 'token_type']) {
    const value = given.get(name);
    if (value) address.searchParams.set(name, value);
  }
  address.searchParams.set('${TAB_MARK}', sessionStorage.getItem('${TAB_MARK}') ?? '');
  address.hash = '';
  location.replace(address);
`);
}
