import { useLocale } from '../locale';

/** Long words are set smaller: this is what one letter's width leaves of the circle, with its usual proportions. */
const WORD_WIDTH = 290;

/** 3, 2, 1 and the word to begin, large in the middle of the screen. */
export function CountdownStage({ count = 3 }: { count?: number }) {
  const { t } = useLocale();
  const shown = count > 0 ? String(count) : t('countdownGo');
  const isWord = shown.length > 1;
  return (
    <div className="on-screen-centre">
      <div className={isWord ? 'countdown word' : 'countdown'} role="status" aria-live="assertive">
        {/* A new element each time, so that each number makes its entrance. */}
        <span key={shown} style={isWord ? { fontSize: Math.min(68, WORD_WIDTH / shown.length) } : undefined}>
          {shown}
        </span>
      </div>
    </div>
  );
}
