import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../core/folders';

/** The pages that Tavlo itself shows in the user's browser: before an address of the web, and around a sign-in. */

/** Under this name a tab keeps the mark by which we know it again, and brings it back in the address. */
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
 * Leads on to an address. The page asks for the address to go on to, which is given once: on their way to the browser,
 * some desktops fetch a page themselves, and what stands on a command line can be read by others.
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
 * The first answer to a browser that comes back. It asks again with what no server sees: values that some providers put
 * behind the `#`, and the mark of the tab.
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
