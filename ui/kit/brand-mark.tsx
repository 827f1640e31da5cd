import rasterLogo from '../../resources/icons/murri-logo.png';
import vectorLogo from '../../resources/icons/murri-logo.svg';
import { classNames } from './class-names';

const SIZE_CLASSES = {
  brand: 'brand-mark',
  signin: 'brand-mark signin-mark',
  toolbar: 'toolbar-mark',
  meeting: 'meeting-mark',
  watermark: 'watermark',
} as const;

export type BrandMarkProps = { size?: keyof typeof SIZE_CLASSES; className?: string; wink?: boolean };

/** The mascot. With `wink` it closes one eye now and then, unless the system asks for reduced motion. */
export function BrandMark({ size = 'brand', className, wink = false }: BrandMarkProps) {
  return (
    <span className={classNames(SIZE_CLASSES[size], className)}>
      <img src={wink ? vectorLogo : rasterLogo} alt="Tavlo" draggable={false} />
      {wink && (
        <svg className="wink" viewBox="0 0 512 512" aria-hidden="true">
          <g className="eyelid">
            <circle cx="170.3" cy="229.8" r="28" />
            <path d="M147 231q23.3 20 46.6 0" />
          </g>
        </svg>
      )}
    </span>
  );
}
