const HIDDEN = '[redacted]';
/** The length of the scheme is limited: otherwise, a long text without spaces would take minutes. */
const ADDRESS = /\b[a-z][a-z\d+.-]{0,30}:\/\/[^\s"'<>`]+/gi;

/** Removes the sign-in data, the values of the query and the fragment from an address. */
export function redactSensitiveUrl(address: string): string {
  const [, start = '', query, fragment] = /^([^?#]*)(?:\?([^#]*))?(?:#(.*))?$/s.exec(address) ?? [];
  const place = start.replace(/^([a-z][a-z\d+.-]*:\/\/)[^/]*@/i, '$1');
  const names = query?.split('&').map((pair) => (pair.includes('=') ? `${pair.split('=')[0]}=${HIDDEN}` : HIDDEN));
  return place + (names ? `?${names.join('&')}` : '') + (fragment ? `#${HIDDEN}` : '');
}

export function redactUrlsInText(text: string): string {
  return text.replace(ADDRESS, redactSensitiveUrl);
}
