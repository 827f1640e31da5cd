/**
 * Reads what people type on keyboards of other scripts, or copy from other programs, for services that compare it
 * letter by letter.
 */

/** Replaces Arabic and Persian digits, so that "٣" is "3". */
export const withPlainDigits = (text: string) => text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) % 16));

/** Replaces the wide letters of Chinese and Japanese keyboards, and removes characters that nobody sees. */
const plain = (typed: string) => typed.normalize('NFKC').replace(/\p{Cf}/gu, '');

/**
 * Returns an email address as its owner writes it. People copy it from other programs as "Ann Lee <ann@a.example>" or
 * "mailto:ann@a.example", and from Outlook with invisible characters around it. The capital "i" of Turkish keyboards is
 * "İ", which becomes an "i" with a second dot.
 */
export function plainAddress(typed: string): string {
  const address = plain(typed).toLowerCase().replaceAll('i\u0307', 'i').trim();
  const [, named = ''] = /<(\S+@\S+)>$/.exec(address) ?? [];
  // A list of people stays as it is. Otherwise, only the last of them would be invited, and nobody would notice.
  const isOnlyOne = named && !/\S@\S/.test(address.replaceAll(named, ''));
  return isOnlyOne ? named : address.replace(/^mailto:([^?]*).*/, '$1');
}

/** Returns a code from an email, which may have been copied together with blanks. */
export const plainCode = (typed: string) => withPlainDigits(plain(typed)).replace(/\s/g, '');
