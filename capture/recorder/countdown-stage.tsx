import { useLocale } from '../../ui/locale';

/** 3, 2, 1 and the word to begin, large in the middle of the screen. */
export function CountdownStage({ count = 3 }: { count?: number }) {
  const { t } = useLocale();
  const shown = count > 0 ? String(count) : t('countdownGo');
  return (
    <div className="on-screen-centre">
      <div className={shown.length === 1 ? 'countdown' : 'countdown word'} role="status" aria-live="assertive">
        {/* A new element each time, so that each number makes its entrance. */}
        <span key={shown}>{shown}</span>
      </div>
    </div>
  );
}
