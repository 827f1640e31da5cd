import { Button } from '../kit';
import { useLocale } from '../locale';

/** Signing in happens in the user's browser, where it can take as long as it likes or be given up here. */
export function BrowserWait({ onCancel }: { onCancel: () => void }) {
  const { t } = useLocale();
  return (
    <>
      <p className="status-line" role="status">
        <span className="spinner" />
        {t('waitingAuth')}
      </p>
      <Button variant="ghost" onClick={onCancel}>
        {t('cancel')}
      </Button>
    </>
  );
}
