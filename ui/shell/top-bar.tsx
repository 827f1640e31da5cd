import { BrandMark, Button, classNames, IconButton } from '../kit';
import { useLocale } from '../locale';
import type { MainWindow } from './main-window';
import {
  captureLabel,
  goTo,
  liveShowsProcessing,
  type MainWindowState,
  onMeetingPages,
  recordButton,
} from './main-window-state';
import { WorkspaceSwitcher } from './workspace-switcher';

type TopBarProps = { state: MainWindowState; mainWindow: MainWindow };

export function TopBar({ state, mainWindow }: TopBarProps) {
  const { t } = useLocale();
  const { page, account, tourSpot } = state;
  const touring = tourSpot !== null;
  const go = mainWindow.by(goTo);
  const ring = (spot: typeof tourSpot) => (tourSpot === spot ? 'ringed' : '');

  return (
    <header className="top-bar" inert={touring && tourSpot !== 'record'}>
      <div className="brand">
        <BrandMark />
        <span>Tavlo</span>
      </div>
      <nav className="nav-row" inert={touring}>
        <Button
          variant="ghost"
          on={page === 'library' || page === 'editor'}
          aria-current={page === 'library' ? 'page' : undefined}
          className={ring('captures')}
          onClick={() => go('library')}
        >
          {t('captures')}
        </Button>
        <Button
          variant="ghost"
          on={onMeetingPages(state)}
          aria-current={page === 'meetings' ? 'page' : undefined}
          className={ring('meetings')}
          onClick={() => go('meetings')}
        >
          {t('meetings')}
        </Button>
      </nav>
      <span className="spacer" />
      {state.cloudCatalogue && (
        <IconButton
          variant="bare"
          name="export"
          iconSize={24}
          label={t('sync')}
          title={t('syncTitle')}
          disabled={state.pushing}
          inert={touring}
          onClick={mainWindow.pushCatalogue}
        />
      )}
      {account?.signedIn && (
        <WorkspaceSwitcher
          // Resets the list for another user, who must not be offered the previous one's workspaces.
          key={account.userId}
          inert={touring}
          onSwitched={() => mainWindow.set({ workspaceTick: mainWindow.state().workspaceTick + 1 })}
        />
      )}
      {(page !== 'settings' || state.capture) && <RecordButton state={state} onClick={mainWindow.pressRecord} />}
      <IconButton
        variant="bare"
        name="settings"
        iconSize={24}
        label={t('settings')}
        on={page === 'settings'}
        inert={touring}
        onClick={() => go('settings')}
      />
    </header>
  );
}

function RecordButton({ state, onClick }: { state: MainWindowState; onClick: () => void }) {
  const { t } = useLocale();
  const { label, action } = recordButton(state);
  const busy = liveShowsProcessing(state);
  const isLive = state.capture !== null && !busy;
  const isRecording = state.capture && captureLabel(state.capture) === 'isRecording';
  return (
    <Button
      variant="record"
      className={classNames(state.tourSpot === 'record' && 'ringed', isLive && 'is-live')}
      aria-busy={busy}
      disabled={!action}
      onClick={onClick}
    >
      <span className={classNames('lamp', isLive && isRecording && 'lit')} />
      {t(label)}
    </Button>
  );
}
