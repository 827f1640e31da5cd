import { useState } from 'react';
import { bridge } from '../bridge';
import { Button } from '../kit';
import { supportEmail } from '../links';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';
import { OssCreditsModal } from './credits-modal';
import { sitePages, updateFailureText } from './texts';

const quietly = (work: Promise<unknown>) => void work.catch(() => {});
const open = (address: string) => quietly(bridge().openLink(address));

/** Checks for a newer version, and restarts or quits the program. */
export function ApplicationCard() {
  const { t } = useLocale();
  return (
    <section className="card application-bar" aria-label="Tavlo">
      <UpdateCheck />
      <Button variant="link" onClick={() => quietly(bridge().restart())}>
        {t('restartApp')}
      </Button>
      <Button variant="link" className="danger" onClick={() => quietly(bridge().quit())}>
        {t('quitApp')}
      </Button>
    </section>
  );
}

function UpdateCheck() {
  const { t } = useLocale();
  const [update, setUpdate, ask, failure] = useAnswer(null, () => bridge().checkUpdates());
  const checking = !update && !failure;
  const check = () => {
    setUpdate(null);
    void ask();
  };

  return (
    <div className="row" aria-live="polite">
      <Button variant="ghost" disabled={checking} aria-busy={checking} onClick={check}>
        {t(checking ? 'checking' : 'checkUpdates')}
      </Button>
      {update && (
        <p className="quiet">
          {update.available ? t('versionAvailable', { version: update.latest }) : t('latestVersion')}
        </p>
      )}
      {update?.available && update.url && <Button onClick={() => open(update.url)}>{t('downloadUpdate')}</Button>}
      {failure !== null && <p className="error">{updateFailureText(failure, t)}</p>}
    </div>
  );
}

export function AboutFooter({ siteUrl }: { siteUrl?: string }) {
  const { t } = useLocale();
  const [version] = useAnswer('', () => bridge().getVersion());
  const [creditsOpen, setCreditsOpen] = useState(false);
  const pages = sitePages(siteUrl);
  const email = supportEmail();

  return (
    <footer className="about">
      <p>Tavlo {version}</p>
      <div className="row">
        {(['changelog', 'privacy', 'terms'] as const).map((page) => (
          <Button key={page} variant="link" onClick={() => open(pages[page])}>
            {t(page)}
          </Button>
        ))}
        <a className="link-btn" href={`mailto:${email}`} target="_blank" rel="noopener noreferrer">
          {email}
        </a>
        <Button variant="link" onClick={() => setCreditsOpen(true)}>
          {t('openSourceCredits')}
        </Button>
      </div>
      {creditsOpen && <OssCreditsModal onClose={() => setCreditsOpen(false)} />}
    </footer>
  );
}
