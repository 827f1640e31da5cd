import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { mediaSource, withMaxSize } from '../../library/media/media-url';
import { bridge } from '../bridge';
import { classNames } from '../kit';
import { MediaSkeleton } from '../media/media-skeleton';
import { useAnswer } from '../use-answer';

/** How far above and below the window a picture starts to load, so that it is there when it becomes visible. */
const NEARBY = '240px 0px';
/** How long a card must stay near the window before its picture loads. Cards that only fly past are skipped. */
const RESTING_MS = 80;
/** The width of the widest cover, on a display with two pixels per CSS pixel. A full frame takes far longer to draw. */
const WIDEST_PX = 640;

type LazyThumbProps = { recordingId: string; hasThumb: boolean; className?: string; style?: CSSProperties };

/** The picture of a recording. It loads when the card comes near the window. */
export const LazyThumb = (props: LazyThumbProps) => <Thumb key={props.recordingId} {...props} />;

const thumbSource = (url: string) => {
  return mediaSource(withMaxSize(url, WIDEST_PX));
};

function Thumb({ recordingId, hasThumb, className, style }: LazyThumbProps) {
  const [isNear, setNear] = useState(false);
  const ask = async () =>
    isNear
      ? bridge()
          .playbackUrl(recordingId, 'thumb')
          .catch(() => '')
      : null;
  const [url, setUrl] = useAnswer(null, ask, [isNear]);
  const failed = url === '';
  const place = useRef<HTMLDivElement>(null);

  // When the user comes back to the window, the drive may be connected again.
  useEffect(() => {
    if (!failed) return;
    const tryAgain = () => setNear(false);
    window.addEventListener('focus', tryAgain);
    return () => window.removeEventListener('focus', tryAgain);
  }, [failed]);

  useEffect(() => {
    if (!hasThumb || isNear || !place.current) return;
    let resting: ReturnType<typeof setTimeout> | undefined;
    const watcher = new IntersectionObserver(
      (entries) => {
        if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
        watcher.disconnect();
        resting = setTimeout(setNear, RESTING_MS, true);
      },
      // The page scrolls inside the window, and there only `scrollMargin` has an effect.
      { rootMargin: NEARBY, scrollMargin: NEARBY } as IntersectionObserverInit,
    );
    watcher.observe(place.current);
    return () => {
      watcher.disconnect();
      clearTimeout(resting);
    };
  }, [hasThumb, isNear]);

  const look = { className: classNames('thumb', className), style };
  if (url) {
    return (
      <img
        {...look}
        src={thumbSource(url)}
        alt=""
        loading="lazy"
        decoding="async"
        draggable={false}
        onError={() => setUrl('')}
      />
    );
  }
  if (isNear && !failed) return <MediaSkeleton className={look.className} />;
  return <div ref={place} {...look} />;
}
