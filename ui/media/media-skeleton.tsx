import { useState } from 'react';
import { mediaSource } from '../../library/media/media-url';
import { classNames } from '../kit';

type MediaSkeletonProps = { className?: string; aspect?: string };

/** Keeps the place of a picture or video that is still loading. */
export function MediaSkeleton({ className, aspect = '16 / 9' }: MediaSkeletonProps) {
  return <div className={classNames('skeleton', className)} style={{ aspectRatio: aspect }} aria-hidden="true" />;
}

type PreviewImageProps = { src: string; alt?: string; className?: string; aspect?: string; onLoad?: () => void };

/** Shows a skeleton until a picture has loaded. If loading fails, the place stays empty. */
export function PreviewImage({ src, alt = '', className, aspect = '16 / 9', onLoad }: PreviewImageProps) {
  /** The source that has loaded or failed. With another source, the skeleton is shown again. */
  const [settled, setSettled] = useState('');
  const settle = () => {
    setSettled(src);
    onLoad?.();
  };
  return (
    <div className={classNames('preview', className)} style={{ aspectRatio: aspect }}>
      {settled !== src && <MediaSkeleton aspect={aspect} />}
      <img
        key={src}
        src={mediaSource(src)}
        alt={alt}
        loading="lazy"
        decoding="async"
        draggable={false}
        onLoad={settle}
        onError={settle}
      />
    </div>
  );
}
