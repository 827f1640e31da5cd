import { Fragment, useEffect, useRef, useState } from 'react';
import type { PublicSettings, SettingsPatch } from '../../core/settings-values';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { ChoiceRow, showSnack } from '../kit';
import { useLocale } from '../locale';
import type { ScreenProps } from '../shell/screens';
import { applyDarkMode } from '../theme';
import { AboutFooter } from './about';
import type { TypedSettings } from './card';
import { cardsOf } from './cards';
import { SETTINGS_ANCHOR_EVENT, SETTINGS_TABS, type SettingsTab, tabOfCard, takeAwaitedCard } from './rules';

/** The cards of another tab are drawn by then. */
const SCROLL_AFTER_MS = 40;
const SCROLL_TRIES = 50;

const NO_SECRETS = 'secret_storage_unavailable';

/** Everything that a user can change, saved at once with each click. */
export function SettingsScreen(props: ScreenProps['settings']) {
  const { account, workspaceTick, onAccountChange } = props;
  const { t } = useLocale();
  const [tab, setTab] = useState<SettingsTab>('account');
  const { settings, typed, setTyped, saveSettingsPatch, readAgain } = useSettings(props);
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
      {/* Another user's cards start afresh: what they have asked for was about the former one. */}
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
            onType={(changes) => setTyped({ ...typed, ...changes })}
          />
        ))}
      </Fragment>
      <AboutFooter siteUrl={settings.siteUrl} />
    </div>
  );
}

function useSettings({ account, workspaceTick, onAccountChange, onSettingsChange }: ScreenProps['settings']) {
  const { t } = useLocale();
  const [settings, setSettings] = useState<PublicSettings | null>(null);
  const [typed, setTyped] = useState<TypedSettings | null>(null);
  const typedBy = useRef<string>(undefined);
  const latest = useRef({ account, t, onAccountChange, onSettingsChange });
  latest.current = { account, t, onAccountChange, onSettingsChange };

  const takeSettings = (view: PublicSettings) => {
    setSettings(view);
    latest.current.onSettingsChange(view);
  };

  // biome-ignore lint/correctness/useExhaustiveDependencies: another workspace or user has other settings
  useEffect(() => {
    let drawn = true;
    const take = (view: PublicSettings) => {
      if (!drawn) return;
      setSettings(view);
      // The address of a database holds its password: the next user must not get it with the page.
      const isTheirs = typedBy.current === account?.userId;
      typedBy.current = account?.userId;
      setTyped((before) => (isTheirs && before) || { catalogueUrl: view.postgresUrl || '' });
    };
    bridge()
      .getSettings()
      .then(take, () => {});
    return () => {
      drawn = false;
    };
  }, [workspaceTick, account?.userId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the page opens
  useEffect(() => {
    let drawn = true;
    const refreshAccount = async () => {
      const known = latest.current.account;
      const status = await bridge().accountStatus();
      // A sign-out or a switch in the meantime is the newer news.
      if (drawn && latest.current.account === known) latest.current.onAccountChange(status);
      if (!drawn || !status.signedIn) return;
      const applied = await bridge()
        .accountApplyWorkspaceConnections()
        .catch(() => null);
      if (!drawn) return;
      if (applied?.settings) takeSettings(applied.settings);
      if (status.secretStorageError === NO_SECRETS) showSnack(latest.current.t('sessionOnlySecrets'));
    };
    // Without an answer, what the window knows of the account goes on counting.
    refreshAccount().catch(() => {});
    return () => {
      drawn = false;
    };
  }, []);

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

  const readAgain = () =>
    void bridge()
      .getSettings()
      .then(takeSettings, () => {});

  return { settings, typed: typed ?? { catalogueUrl: '' }, setTyped, saveSettingsPatch, readAgain };
}

/** Other screens lead to a card by its element id. */
function useAnchor(openTab: (tab: SettingsTab) => void) {
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    // A card may have to ask the main process before it is drawn.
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
