import { bridge } from '../bridge';
import { ChoiceRow, ServiceMark } from '../kit';
import { type TextKey, useLocale } from '../locale';
import { AI_APPS } from '../share/ai-apps';
import { useAnswer } from '../use-answer';
import { SettingsCard, type SettingsCardProps, Toggle } from './card';

export function LocalSummariesCard({ settings, change, workspaceTick }: SettingsCardProps) {
  const { t } = useLocale();
  const { workOffline } = settings;
  return (
    <SettingsCard
      title={t('offlineTitle')}
      help={t('workOfflineHelp')}
      control={
        <Toggle label={t('workOffline')} on={workOffline} onClick={() => change({ workOffline: !workOffline })} />
      }
    >
      {useInstructionNotices(workspaceTick).map((notice) => (
        <p key={notice} className="error">
          {t(notice)}
        </p>
      ))}
    </SettingsCard>
  );
}

type Fill = 'ok' | 'near' | 'over';

/** Returns warnings about the organisation's instructions. They must be short, because a small model reads them. */
function useInstructionNotices(workspaceTick: number) {
  const ask = async () => {
    const status = await bridge()
      .orgInstructionsStatus()
      .catch(() => null);
    return (status as { usage?: { base?: Fill; additions?: Fill } } | null)?.usage;
  };
  const [usage] = useAnswer(undefined, ask, [workspaceTick]);

  const notices: TextKey[] = [];
  if (usage?.base === 'over') notices.push('orgInstructionsBaseOver');
  if (usage?.base === 'near') notices.push('orgInstructionsBaseNear');
  if (usage?.additions && usage.additions !== 'ok') notices.push('orgInstructionsAdditionsFull');
  return notices;
}

export function SendToAiCard({ settings, change }: SettingsCardProps) {
  const { t } = useLocale();
  return (
    <SettingsCard title={t('sendToAiSettings')} help={t('sendToAiHelp')}>
      <ChoiceRow
        group
        role="radiogroup"
        aria-label={t('sendToAiDefaultApp')}
        leading={<b>{t('sendToAiDefaultApp')}</b>}
        value={settings.sendToAiDefaultApp || 'chatgpt'}
        options={AI_APPS.map(([app, name]) => ({
          value: app,
          label: (
            <>
              <ServiceMark service={app} />
              {t(name)}
            </>
          ),
        }))}
        onChange={(app) => change({ sendToAiDefaultApp: app, sendToAiDefaultAppLocked: true })}
      />
      <p className="quiet small">{t('sendToAiNotAffiliated')}</p>
    </SettingsCard>
  );
}
