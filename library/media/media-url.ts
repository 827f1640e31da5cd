/**
 * Addresses of local media in rows, replies and notes: `murri://media/?path=…`. Pages load such a file from the
 * program's own origin. Both pages and the main process use these functions, so they run without Node.
 */

const SCHEME = 'murri://media/';
/** The path at which the local origin serves these files. */
export const MEDIA_ROUTE = '/media';

/** Returns the address of a file. With `maxWidth`, a picture is served as a small JPEG of at most that width. */
export function mediaUrl(path: string, maxWidth?: number): string {
  // A parenthesis would end the Markdown link that may contain the address.
  const written = encodeURIComponent(path).replaceAll('(', '%28').replaceAll(')', '%29');
  return `${SCHEME}?path=${written}${maxWidth ? `&max=${maxWidth}` : ''}`;
}

/** Limits the width of a picture. Other addresses stay as they are. */
export function withMaxSize(url: string, maxWidth: number): string {
  const path = mediaPathOf(url);
  return path ? mediaUrl(path, maxWidth) : url;
}

/** Returns the address from which a page can load the file. Other addresses stay as they are. */
export function mediaSource(url: string): string {
  return url.startsWith(`${SCHEME}?`) ? MEDIA_ROUTE + url.slice(SCHEME.length) : url;
}

/**
 * Returns the address at which a page gets the loudness of a film or sound, in `count` parts. Empty if it isn't a local
 * file.
 */
export function peaksSource(url: string, count: number): string {
  return mediaPathOf(url) && `${mediaSource(url)}&peaks=${count}`;
}

/** Returns the file that an address in either form stands for, or an empty string for other addresses. */
export function mediaPathOf(url: string, ownOrigin = ''): string {
  if (!URL.canParse(url)) return '';
  const { href, origin, pathname, searchParams } = new URL(url);
  const isOurs = href.startsWith(SCHEME) || (ownOrigin !== '' && origin === ownOrigin && pathname === MEDIA_ROUTE);
  return (isOurs && searchParams.get('path')) || '';
}
