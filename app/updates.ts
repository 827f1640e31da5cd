import { readFileSync } from 'node:fs';
import { DEFAULT_SITE } from '../core/default-site';
import { told } from '../core/told-failures';
import { userError } from '../core/user-error';
import { externalLinkAllowed } from '../platform/links';
import { linuxDownloadKey } from '../platform/linux/linux-distro';
import type { BridgeHandlers } from './bridge';

/** Looks on the download page for a newer version, and where to get it. The program doesn't update itself. */

const CHECK_LIMIT_MS = 15_000;
const MOST_REDIRECTS = 5;

/** A proxy that refuses a connection causes the last of these. */
const NETWORK_FAILURE =
  /ECONNRESET|ECONNREFUSED|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|EPIPE|EHOSTUNREACH|ENETUNREACH|UND_ERR|TimeoutError|socket hang up|was cancelled/i;

export type Release = {
  latest: string;
  /** The build for this computer; empty when there is none. */
  url: string;
  /** Its file name. */
  name: string;
};

export type UpdateCheck = Release & { current: string; available: boolean };

/** Returns the download page of the configured site, or of the built-in one if that address can't be used. */
export function downloadPage(siteBase = process.env.SITE_URL): string {
  const base = (siteBase || DEFAULT_SITE).replace(/\/$/, '');
  return `${externalLinkAllowed(base) ? base : DEFAULT_SITE}/download/`;
}

/** Compares the first three numbers of two versions. */
export function newer(latest: string, current: string): boolean {
  const numbers = (version: string) => {
    const parts = version.replace(/^v/, '').split('.');
    return [0, 1, 2].map((at) => Number.parseInt(parts[at] ?? '', 10) || 0);
  };
  const [ours, theirs] = [numbers(current), numbers(latest)];
  const at = theirs.findIndex((number, index) => number !== ours[index]);
  return at >= 0 && (theirs[at] ?? 0) > (ours[at] ?? 0);
}

function osRelease(): string {
  try {
    return readFileSync('/etc/os-release', 'utf8');
  } catch {
    return '';
  }
}

function keysToTry(platform: string, architecture: string, release: string | undefined): string[] {
  if (platform === 'win32') return ['windows'];
  if (platform === 'darwin') return architecture === 'x64' ? ['macIntel', 'mac'] : ['mac', 'macIntel'];
  return [...new Set([linuxDownloadKey(release ?? osRelease()), 'linux'])];
}

function buildLink(page: string, key: string): string {
  const block = new RegExp(`<article\\b[^>]*\\sdata-platform=["']${key}["'][^>]*>.*?</article>`, 'is').exec(page)?.[0];
  if (!block || !/\sdata-status=["']available["']/i.test(block)) return '';
  return (/\shref=["'](https?:\/\/[^"']+)["']/i.exec(block)?.[1] ?? '').replaceAll('&amp;', '&');
}

function fileName(address: string): string {
  const segment = URL.canParse(address) ? (new URL(address).pathname.split('/').pop() ?? '') : '';
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function releaseFromPage(
  page: string,
  platform: string = process.platform,
  architecture: string = process.arch,
  release?: string,
): Release {
  const latest = /\sclass=["']download-hero-meta["'][^>]*>\s*v([\d.]+)/i.exec(page)?.[1] ?? '';
  const links = keysToTry(platform, architecture, release).map((key) => buildLink(page, key));
  const url = links.find(Boolean) ?? '';
  return { latest, url, name: fileName(url) };
}

const failedCheck = (cause?: unknown) => userError(...told.updateCheckFailed, cause);

async function fetchPage(start: string): Promise<{ status: number; page: string }> {
  const signal = AbortSignal.timeout(CHECK_LIMIT_MS);
  let address = start;
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects += 1) {
    const headers = { Accept: 'text/html', 'User-Agent': 'Tavlo' };
    const answer = await fetch(address, { headers, signal, redirect: 'manual' });
    const location = answer.headers.get('location');
    if (answer.status < 300 || answer.status > 399 || !location) {
      return { status: answer.status, page: await answer.text() };
    }
    await answer.body?.cancel();
    if (!URL.canParse(location, address)) throw failedCheck();
    const next = new URL(location, address).href;
    // A redirect must not lead from a secure connection to an insecure one.
    const staysOpen = next.startsWith('http:') && address.startsWith('http:');
    if (!externalLinkAllowed(next) && !staysOpen) throw failedCheck();
    address = next;
  }
  throw failedCheck();
}

export async function check(current: string): Promise<UpdateCheck> {
  const { status, page } = await fetchPage(downloadPage()).catch((error) => {
    // `fetch` wraps the actual error.
    const cause = error.cause ?? error;
    throw NETWORK_FAILURE.test(`${cause.code} ${cause.name} ${cause.message}`) ? failedCheck(cause) : cause;
  });
  if (status !== 200) throw userError('UPDATE_CHECK_FAILED', `Could not check for updates (${status}).`);
  const release = releaseFromPage(page);
  if (!release.latest) throw userError('NO_UPDATE_PUBLISHED', 'No published update was found.');
  return { current, ...release, available: newer(release.latest, current) };
}

export function updateRequests({ version }: { version: string }) {
  return { checkUpdates: () => check(version) } satisfies BridgeHandlers;
}
