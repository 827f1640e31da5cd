import { mediaPathOf } from '../library/media/media-url';
import type { Openers } from '../platform';
import { externalLinkAllowed } from '../platform/links';

type Parts = {
  /** Our own origin, as pages see it. */
  origin: string;
  mediaAllowed: (path: string) => boolean;
  openers: Pick<Openers, 'openAddress' | 'revealFile'>;
};

/** Pages never leave our origin: what they point to opens where it belongs, or not at all. */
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
