import { useLocale } from '../locale';

/** Shown with each transcript. If people spoke another language, it contains English words that nobody said. */
export function OnlyEnglish() {
  const { t } = useLocale();
  return <p className="quiet small">{t('onlyEnglish')}</p>;
}
