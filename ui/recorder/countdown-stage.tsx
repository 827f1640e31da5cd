import { useLocale } from '../locale';

/**
 * The font size at which a single letter would fill the circle. Dividing it by the length of a word gives the size at
 * which the word fits.
 */
const WORD_WIDTH = 290;

/**
 * Shows 3, 2, 1 and "Go", large in the middle of the screen. After "Try again" there may be no countdown, and "Go" is
 * shown until the recording begins.
 */
export function CountdownStage({ count = 3 }: { count?: number }) {
  const { t } = useLocale();
  const shown = count > 0 ? String(count) : t('countdownGo');
  const isWord = shown.length > 1;
  return (
    <div className="on-screen-centre">
      <div className={isWord ? 'countdown word' : 'countdown'} role="status" aria-live="assertive">
        {/* The key creates a new element for each number, so that its animation plays again. */}
        <span key={shown} style={isWord ? { fontSize: Math.min(68, WORD_WIDTH / shown.length) } : undefined}>
          {shown}
        </span>
      </div>
    </div>
  );
}
