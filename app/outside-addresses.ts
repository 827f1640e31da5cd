import { mediaPathOf } from '../library/media/media-url';
import type { Openers } from '../platform';
import { externalLinkAllowed } from '../platform/links';

type Parts = {
  /** Our own origin, as pages see it. */
  origin: string;
  mediaAllowed: (path: string) => boolean;
  openers: Pick<Openers, 'openAddress' | 'revealFile'>;
};

/**
 * Opens links that lead out of our own pages. Media files are shown in the file manager, and web and mail addresses
 * open in the user's own programs. Anything else is ignored.
 */
export function createOutsideAddresses({ origin, mediaAllowed, openers }: Parts) {
  const failed = (error: unknown) => console.error('tavlo: open link', error);

  return function openOutside(address: string): void {
    const mediaPath = mediaPathOf(address, origin);
    if (mediaPath) {
      if (mediaAllowed(mediaPath)) openers.revealFile(mediaPath).catch(failed);
    } else if (address.startsWith('mailto:') || externalLinkAllowed(address)) {
      openers.openAddress(address).catch(failed);
    }
  };
}
