import { useEffect, useId } from 'react';
import { bridge } from '../bridge';
import { Button, ServiceMark, showSnack } from '../kit';
import { REFERRAL_TERMS_PAGE } from '../links';
import { useLocale } from '../locale';
import { useAnswer } from '../use-answer';
import {
  clearReferralCache,
  loadReferralCache,
  REFERRAL_SEND_APPS,
  type ReferralRecord,
  referralShortLink,
  referralShortUrl,
  saveReferralCache,
  shareViaUrl,
} from './referral';

const APP_NAMES = { teams: 'Teams', slack: 'Slack', whatsapp: 'WhatsApp' };

type Shown = { userId: string; status: 'loading' | 'ready' | 'offline' | 'error'; record: ReferralRecord | null };

async function readReferral(userId: string): Promise<Shown> {
  try {
    const { code, link = '', friendsJoined = 0, friendsPaid = 0 } = await bridge().growthReferral();
    if (code) {
      const record = { userId, code, link, display: referralShortLink(code), friendsJoined, friendsPaid };
      saveReferralCache(record);
      return { userId, status: 'ready', record };
    }
  } catch {
    // The link from last time is still valid.
  }
  const record = loadReferralCache(userId);
  return { userId, status: record ? 'offline' : 'error', record };
}

/** Follows the account, so that the panel doesn't offer the previous user's link after a switch. */
function useReferral(signedIn: boolean): Shown {
  const [userId, setUserId] = useAnswer('', async () => (await bridge().accountStatus()).userId ?? '', [signedIn]);
  useEffect(() => bridge().onAccountStatus(({ userId: id = '' }) => setUserId(id)), [setUserId]);
  const [shown] = useAnswer(null, async () => (signedIn && userId ? readReferral(userId) : null), [signedIn, userId]);
  useEffect(() => {
    if (!signedIn) clearReferralCache();
  }, [signedIn]);
  return shown?.userId === userId ? shown : { userId, status: 'loading', record: loadReferralCache(userId) };
}

/** Shows the user's own referral link, and ways to send it. */
export function ReferralPanel({ signedIn, divider = false }: { signedIn: boolean; divider?: boolean }) {
  const { t } = useLocale();
  const headingId = useId();
  const { status, record } = useReferral(signedIn);
  if (!signedIn) return null;

  const link = record ? record.link.trim() || (record.code ? referralShortUrl(record.code) : record.display) : '';
  const copy = () => {
    if (!link) return;
    bridge()
      .copyText(link)
      .then(
        () => showSnack(t('referralCopied')),
        () => showSnack(t('referralLinkError')),
      );
  };
  const open = (address: string) => {
    if (address)
      bridge()
        .openLink(address)
        .catch(() => {});
  };

  return (
    <section className="referral" aria-labelledby={headingId}>
      {divider && <hr />}
      <h3 id={headingId}>{t('referralLinkTitle')}</h3>
      {status === 'loading' && !record && <p className="quiet">{t('referralLinkLoading')}</p>}
      {status === 'error' && <p className="quiet">{t('referralLinkError')}</p>}
      {record && (
        <>
          {status === 'offline' && <p className="quiet small">{t('referralLinkOffline')}</p>}
          <div className="referral-link">
            <input type="text" dir="ltr" readOnly value={record.display} aria-label={t('referralLinkTitle')} />
            <Button variant="ghost" onClick={copy}>
              {t('referralCopy')}
            </Button>
          </div>
          <div className="row">
            <span className="quiet small">{t('referralSendVia')}</span>
            {REFERRAL_SEND_APPS.map((app) => (
              <button
                key={app}
                type="button"
                className="icon-btn bare small"
                aria-label={APP_NAMES[app]}
                title={APP_NAMES[app]}
                onClick={() => open(shareViaUrl(app, link))}
              >
                <ServiceMark service={app} />
              </button>
            ))}
            <span className="spacer" />
            <span className="quiet small">
              {t('referralFriends', { joined: record.friendsJoined, paid: record.friendsPaid })}
            </span>
          </div>
        </>
      )}
      <p className="quiet small">
        {t('referralLinkHelp')}{' '}
        <Button variant="link" onClick={() => open(REFERRAL_TERMS_PAGE)}>
          {t('referralTermsApply')}
        </Button>{' '}
        <Button variant="link" onClick={() => open(REFERRAL_TERMS_PAGE)}>
          {t('referralHowItWorks')}
        </Button>
      </p>
    </section>
  );
}
