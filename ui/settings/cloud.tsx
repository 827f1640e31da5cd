import { useEffect, useState } from 'react';
import { bridge } from '../bridge';
import { repeatWhileVisible } from '../in-sight';
import { Button, Field, showSnack } from '../kit';
import { useLocale } from '../locale';
import { useAction } from '../use-action';
import { useAnswer } from '../use-answer';
import { SettingsCard, type SettingsCardProps, Toggle } from './card';

const SERVER_CHECK_MS = 15_000;

/** Keeps the catalogue of titles, tags, notes and transcripts in a database that several computers share. */
export function SyncToCloudCard({ settings, save, account, typed, onType }: SettingsCardProps) {
  const { t } = useLocale();
  const [formOpen, setFormOpen] = useState(false);
  const [connect, connecting] = useAction(t('postgresFailed'));
  const signedIn = Boolean(account?.signedIn);
  const isShared = settings.database === 'postgres';
  const open = signedIn && (isShared || formOpen);
  const look = async () => isShared && (await bridge().dbStatus()).kind === 'sqlite';
  const [isAway, , lookAgain] = useAnswer(false, look, [isShared]);
  useEffect(() => (isShared ? repeatWhileVisible(lookAgain, SERVER_CHECK_MS) : undefined), [isShared, lookAgain]);

  const switchCatalogue = async (turnOn: boolean) => {
    setFormOpen(false);
    if (!turnOn) {
      if (isShared) await save({ destination: 'local', database: 'sqlite' });
      return;
    }
    const postgresUrl = (typed.catalogueUrl || settings.postgresUrl || '').trim();
    if (!postgresUrl) return setFormOpen(true);
    // Opens the form, so that the user can correct an address that didn't work.
    await save({ destination: 'local', database: 'postgres', postgresUrl }).catch(() => setFormOpen(true));
  };
  const saveAndTest = async () => {
    await bridge().testDatabase({ kind: 'postgres', postgresUrl: typed.catalogueUrl });
    await save({ database: 'postgres', postgresUrl: typed.catalogueUrl });
    showSnack(t('catalogueSyncConnected'));
  };
  const startDocker = async () => {
    const { localUrl } = await bridge().startDatabase();
    if (!isShared) onType({ catalogueUrl: localUrl });
    showSnack(t('dockerUp'));
  };

  return (
    <SettingsCard
      title={t('syncToCloud')}
      help={t('syncHelp')}
      control={
        <Toggle
          bare
          label={t('syncToCloud')}
          on={signedIn && isShared}
          disabled={!signedIn || connecting}
          onClick={() => connect(() => switchCatalogue(!open))}
        />
      }
    >
      {isAway && <p role="status">{t('catalogueAway')}</p>}
      {open && (
        <>
          <div>
            <h3>{t('catalogue')}</h3>
            <p className="quiet">{t('catalogueHelp')}</p>
          </div>
          <Field label={t('postgresUrl')}>
            <input
              type="text"
              dir="ltr"
              spellCheck={false}
              autoComplete="off"
              placeholder="postgresql://tavlo:password@127.0.0.1:5432/tavlo"
              value={typed.catalogueUrl}
              onChange={({ target }) => onType({ catalogueUrl: target.value })}
            />
          </Field>
          <div className="row">
            <Button disabled={connecting} onClick={() => connect(saveAndTest)}>
              {t('saveAndTest')}
            </Button>
            <Button variant="ghost" disabled={connecting} onClick={() => connect(startDocker)}>
              {t('startDocker')}
            </Button>
            {connecting && <span className="spinner" />}
          </div>
        </>
      )}
    </SettingsCard>
  );
}
