import { type ComponentType, useEffect, useState } from 'react';
import { hasBridge, waitForBridge } from './bridge';
import { ignoreStrayClicks } from './double-clicks';
import { useLocale } from './locale';

type View = { load: () => Promise<ComponentType>; transparent?: boolean };

/**
 * The screen of each kind of window, by the `view` value of its address. The code of each is loaded separately, so that
 * a recorder window doesn't load the library.
 */
const VIEWS: Record<string, View> = {
  main: { load: async () => (await import('./shell/main-window-app')).MainWindowApp },
  toolbar: {
    load: async () => (await import('./recorder/screen-recorder')).ScreenRecorder,
    transparent: true,
  },
  'meeting-toolbar': {
    load: async () => (await import('./recorder/meeting-bar')).MeetingBar,
    transparent: true,
  },
  overlay: { load: async () => (await import('./recorder/overlay-app')).OverlayApp, transparent: true },
};

/** Returns the screen of this window. An unknown or missing `view` stands for the main window. */
export function viewOf(search: string): View {
  const name = new URLSearchParams(search).get('view') ?? '';
  return (Object.hasOwn(VIEWS, name) && VIEWS[name]) || (VIEWS.main as View);
}

export function ViewRouter({ screen: Screen }: { screen: ComponentType }) {
  const { t } = useLocale();
  const [ready, setReady] = useState(hasBridge);
  useEffect(ignoreStrayClicks, []);
  useEffect(() => (ready ? undefined : waitForBridge(() => setReady(true))), [ready]);
  return ready ? <Screen /> : <p className="no-bridge">{t('openDesktopApp')}</p>;
}
