import { useId } from 'react';
import { useDialogKeys } from '../dialog-keys';
import { Button, Modal } from '../kit';
import { useLocale } from '../locale';
import { OSS_CREDITS } from './credits';

export function OssCreditsModal({ onClose }: { onClose: () => void }) {
  const { t } = useLocale();
  const headingId = useId();
  const box = useDialogKeys(onClose);
  return (
    <Modal ref={box} className="credits" onClose={onClose} aria-labelledby={headingId}>
      <div className="row">
        <h2 id={headingId}>{t('openSourceCredits')}</h2>
        <span className="spacer" />
        <Button variant="ghost" onClick={onClose}>
          {t('close')}
        </Button>
      </div>
      <p className="quiet">{t('openSourceCreditsHelp')}</p>
      {OSS_CREDITS.length === 0 && <p className="quiet">{t('noCreditsMatch')}</p>}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls must scroll by keyboard as well */}
      <ul className="credit-list" tabIndex={0}>
        {OSS_CREDITS.map(({ name, version, licence, notes, verified }) => (
          <li key={name}>
            <b>{name}</b> <span>{version}</span> <span className="quiet">{licence}</span>
            {notes && <p className="quiet small">{notes}</p>}
            {!verified && <p className="quiet small">{t('versionUnverified')}</p>}
          </li>
        ))}
      </ul>
    </Modal>
  );
}
