/**
 * Addresses of local media, as rows, replies and notes carry them: `murri://media/?path=…`. Pages load such a file from
 * the program's own origin. Pure: both sides use it.
 */

const SCHEME = 'murri://media/';
/** Where the local origin serves these files. */
export const MEDIA_ROUTE = '/media';

/** The address of a file. With a width, pictures come as a small JPEG at most that many pixels wide. */
export function mediaUrl(path: string, maxWidth?: number): string {
  // A parenthesis would end the Markdown link in which the address may stand.
  const written = encodeURIComponent(path).replaceAll('(', '%28').replaceAll(')', '%29');
  return `${SCHEME}?path=${written}${maxWidth ? `&max=${maxWidth}` : ''}`;
}

/** The same picture, at most that many pixels wide. Every other address stays as it is. */
export function withMaxSize(url: string, maxWidth: number): string {
  const path = mediaPathOf(url);
  return path ? mediaUrl(path, maxWidth) : url;
}

/** What an element of a page takes as its source. Every other address stays as it is. */
export function mediaSource(url: string): string {
  return url.startsWith(`${SCHEME}?`) ? MEDIA_ROUTE + url.slice(SCHEME.length) : url;
}

/** Where a page asks how loud a film or sound gets in each of so many stretches; empty text when it isn't a local file. */
export function peaksSource(url: string, count: number): string {
  return mediaPathOf(url) && `${mediaSource(url)}&peaks=${count}`;
}

/** The file that an address in either form stands for; empty text for any other address. */
export function mediaPathOf(url: string, ownOrigin = ''): string {
  if (!URL.canParse(url)) return '';
  const { href, origin, pathname, searchParams } = new URL(url);
  const isOurs = href.startsWith(SCHEME) || (ownOrigin !== '' && origin === ownOrigin && pathname === MEDIA_ROUTE);
  return (isOurs && searchParams.get('path')) || '';
}
