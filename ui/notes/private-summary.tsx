import { holdsQuickSummary } from '../../ai/quick-summary';
import { Button } from '../kit';
import { useLocale } from '../locale';

type PrivateSummaryProps = { summary: string | null; busy: boolean; onSend: () => void };

/** Stands below the quick summary of a private recording. Only this button ever sends such a recording to Tavlo AI. */
export function PrivateSummary({ summary, busy, onSend }: PrivateSummaryProps) {
  const { t } = useLocale();
  if (!summary || !holdsQuickSummary(summary)) return null;
  return (
    <div className="stack">
      <p className="quiet small">{t('privateSummaryHelp')}</p>
      <div className="row">
        <Button variant="ghost" disabled={busy} aria-busy={busy} onClick={onSend}>
          {busy && <span className="spinner" />}
          {t('summariseWithTavloAi')}
        </Button>
      </div>
    </div>
  );
}
