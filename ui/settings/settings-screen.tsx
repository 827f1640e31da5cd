import { Fragment, useEffect, useRef, useState } from 'react';
import type { SettingsPatch } from '../../core/settings-values';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { ChoiceRow, showSnack } from '../kit';
import { useLocale } from '../locale';
import type { ScreenProps } from '../shell/screens';
import { applyDarkMode } from '../theme';
import { createRequestTracker, useAnswer } from '../use-answer';
import { AboutFooter } from './about';
import type { TypedSettings } from './card';
import { cardsOf } from './cards';
import { SETTINGS_ANCHOR_EVENT, SETTINGS_TABS, type SettingsTab, tabOfCard, takeAwaitedCard } from './rules';

/** By then, the cards of another tab are usually rendered. */
const SCROLL_AFTER_MS = 40;
const SCROLL_TRIES = 50;

const NO_SECRETS = 'secret_storage_unavailable';

/** All settings that the user can change. Each click is saved at once. */
export function SettingsScreen(props: ScreenProps['settings']) {
  const { account, workspaceTick, onAccountChange } = props;
  const { t } = useLocale();
  const [tab, setTab] = useState<SettingsTab>('account');
  const { settings, typed, type, saveSettingsPatch, readAgain } = useSettings(props);
  useAnchor(setTab);

  if (!settings) {
    return (
      <div className="page settings">
        <p className="quiet">{t('loadingSettings')}</p>
      </div>
    );
  }
  return (
    <div className="page settings">
      <ChoiceRow
        value={tab}
        role="tablist"
        optionRole="tab"
        aria-label={t('settings')}
        options={SETTINGS_TABS.map((value) => ({ value, label: t(value) }))}
        onChange={setTab}
      />
      {/* Resets the cards for another user, because what they have loaded belongs to the previous one. */}
      <Fragment key={account?.userId}>
        {cardsOf(tab).map((Card, i) => (
          <Card
            // biome-ignore lint/suspicious/noArrayIndexKey: a tab's cards never change places
            key={i}
            settings={settings}
            save={saveSettingsPatch}
            change={(patch) => void saveSettingsPatch(patch).catch(() => {})}
            readAgain={readAgain}
            account={account}
            onAccountChange={onAccountChange}
            workspaceTick={workspaceTick}
            typed={typed}
            onType={type}
          />
        ))}
      </Fragment>
      <AboutFooter siteUrl={settings.siteUrl} />
    </div>
  );
}

function useSettings({ account, workspaceTick, onAccountChange, onSettingsChange }: ScreenProps['settings']) {
  const { t } = useLocale();
  const latest = useRef({ t, onAccountChange, onSettingsChange });
  latest.current = { t, onAccountChange, onSettingsChange };

  // Another workspace or user has other settings.
  const about = [workspaceTick, account?.userId];
  const [settings, takeSettings, readAgain] = useAnswer(null, () => bridge().getSettings(), about);
  useEffect(() => {
    if (settings) latest.current.onSettingsChange(settings);
  }, [settings]);
  // The address of a database contains its password. The next user must not see what this one has typed.
  const [typed, setTyped] = useState<(TypedSettings & { by?: string }) | null>(null);
  const typedHere = typed && typed.by === account?.userId ? typed : { catalogueUrl: settings?.postgresUrl || '' };

  const [status] = useState(createRequestTracker);
  // The account may have changed since the request, for example by a sign-out. That is newer than the answer.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each status that comes
  useEffect(() => status.ignorePending(), [status, account]);
  useEffect(() => {
    // If there is no answer, the window keeps what it knows of the account.
    void status.ask(bridge().accountStatus(), (now) => {
      latest.current.onAccountChange(now);
      if (now.signedIn && now.secretStorageError === NO_SECRETS) showSnack(latest.current.t('sessionOnlySecrets'));
    });
    return status.ignorePending;
  }, [status]);
  const signedIn = Boolean(account?.signedIn);
  useEffect(() => {
    if (signedIn)
      bridge()
        .accountApplyWorkspaceConnections()
        .then(readAgain, () => {});
  }, [signedIn, readAgain]);

  const saveSettingsPatch = async (patch: SettingsPatch) => {
    try {
      const saved = await bridge().setSettings(patch);
      takeSettings(saved);
      applyDarkMode(saved.darkMode);
      showSnack(t(saved.secretStorageError === NO_SECRETS ? 'secretsNotStored' : 'saved'));
      return saved;
    } catch (error) {
      showSnack(errorMessageOr(error, t('couldNotSave')));
      throw error;
    }
  };

  const type = (changes: Partial<TypedSettings>) => setTyped({ ...typedHere, ...changes, by: account?.userId });
  return { settings, typed: typedHere, type, saveSettingsPatch, readAgain };
}

/** Lets other screens lead to a card by its element id. */
function useAnchor(openTab: (tab: SettingsTab) => void) {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    // A card may have to wait for the main process before it is rendered.
    const scrollTo = (card: string, tries = SCROLL_TRIES) => {
      clearTimeout(timer);
      timer = setTimeout(() => {
        const drawn = document.getElementById(card);
        if (drawn) drawn.scrollIntoView({ behavior: 'smooth', block: 'center' });
        else if (tries > 1) scrollTo(card, tries - 1);
      }, SCROLL_AFTER_MS);
    };
    const open = (card: string | null) => {
      if (!card) return;
      openTab(tabOfCard(card));
      scrollTo(card);
    };
    const hear = (event: Event) => {
      takeAwaitedCard();
      open((event as CustomEvent<string>).detail);
    };
    open(takeAwaitedCard());
    window.addEventListener(SETTINGS_ANCHOR_EVENT, hear);
    return () => {
      clearTimeout(timer);
      window.removeEventListener(SETTINGS_ANCHOR_EVENT, hear);
    };
  }, [openTab]);
}
