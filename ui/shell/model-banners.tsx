import { useEffect, useState } from 'react';
import type { LocalAiFailedNotice } from '../../ai/ai-privacy';
import { bridge } from '../bridge';
import { formatBytes } from '../format';
import { Button, showSnack } from '../kit';
import { type TextKey, useLocale } from '../locale';
import { downloadProblem, modelName, percentOf, useOnDeviceStatus } from '../on-device-models';
import { useAnswer } from '../use-answer';

/** Offers the larger model on a computer that can run it, and shows the progress of its download. */
export function HigherModelOfferBanner() {
  const { t, locale } = useLocale();
  const [offer, setOffer] = useAnswer(null, () => bridge().higherModelOffer());
  useEffect(
    () =>
      bridge().onHigherModelProgress(({ progress, done, error = '' }) => {
        setOffer({ show: false, bytes: 0, downloading: !done && !error, progress, error });
        if (done) showSnack(t('higherModelReady'));
      }),
    [setOffer, t],
  );
  const [closed, setClosed] = useState(false);
  if (!offer || closed) return null;
  const close = () => setClosed(true);

  if (offer.downloading) {
    const text = t('higherModelDownloading', { percent: percentOf(offer.progress) });
    return (
      <div key="downloading" className="banner" role="status" aria-live="off">
        <span className="spinner" />
        <p>{text}</p>
        <progress aria-label={text} value={offer.progress} />
      </div>
    );
  }
  if (offer.error) {
    return (
      <div className="banner" role="status">
        <p>{t('higherModelFailed')}</p>
        <Button variant="ghost" onClick={close}>
          {t('ok')}
        </Button>
      </div>
    );
  }
  if (!offer.show) return null;

  const accept = async () => {
    setOffer({ ...offer, show: false, downloading: true });
    const now = await bridge().higherModelAccept().catch(close);
    if (now) setOffer(now);
  };
  const decline = () => {
    close();
    bridge()
      .higherModelDecline()
      .catch(() => {});
  };
  return (
    <div className="banner" role="status">
      <p>{t('higherModelOffer', { size: formatBytes(offer.bytes, locale) })}</p>
      <Button onClick={accept}>{t('higherModelYes')}</Button>
      <Button variant="ghost" onClick={decline}>
        {t('higherModelNo')}
      </Button>
    </div>
  );
}

const AI_FAILURES: Record<string, TextKey> = { disabled: 'localAiOff', 'both-failed': 'localAiBothFailed' };
/** Reasons that only occur while Tavlo AI is on, so that its switch wouldn't help. */
const HAVE_IT_ON = ['both-failed', 'private'];

/** Says that on-device AI could not write a summary, and leads to the switch of Tavlo AI. */
export function LocalAiFailedBanner({ onTryTavloAi }: { onTryTavloAi: () => void }) {
  const { t } = useLocale();
  const [notice, setNotice] = useState<LocalAiFailedNotice | null>(null);
  useEffect(() => bridge().onLocalAiFailed(setNotice), []);
  if (!notice) return null;
  const dismiss = () => setNotice(null);
  const tryIt = () => {
    dismiss();
    onTryTavloAi();
  };
  const { reason } = notice;
  return (
    <div className="banner alert" role="alert">
      <p>{t(AI_FAILURES[reason] ?? 'localAiFailed')}</p>
      {!HAVE_IT_ON.includes(reason) && (
        <Button onClick={tryIt}>{t(reason === 'disabled' ? 'tavloAiTurnOn' : 'localAiFailedAction')}</Button>
      )}
      <Button variant="ghost" onClick={dismiss}>
        {t('localAiFailedDismiss')}
      </Button>
    </div>
  );
}

/** Shows at the bottom of the window how far the download of an on-device model is, or why it has failed. */
export function OnDeviceDownloadBar() {
  const { t, locale } = useLocale();
  const [status] = useOnDeviceStatus();
  const [read, setRead] = useState('');
  if (!status) return null;
  const { downloading, progress, activeId, error } = status;
  if (!downloading && (!error || error === read)) return null;
  const name = modelName(activeId, t);

  return (
    <div key={`${downloading}`} className="download-bar" role="status" aria-live={downloading ? 'off' : undefined}>
      <span className="own-direction">
        {downloading
          ? t('onDeviceDownloading', { name, percent: percentOf(progress) })
          : downloadProblem(error, t, locale)}
      </span>
      {downloading ? (
        <progress aria-label={name} value={progress} />
      ) : (
        <Button variant="link" onClick={() => setRead(error)}>
          {t('ok')}
        </Button>
      )}
    </div>
  );
}
