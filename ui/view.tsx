import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react';
import { hasBridge, waitForBridge } from './bridge';
import { useLocale } from './locale';

type Load = () => Promise<{ default: ComponentType }>;
/** `load` can begin ahead of the drawing. */
type Screen = { screen: ComponentType; load: Load; transparent?: boolean };

const loadedBy = (load: Load) => ({ load, screen: lazy(load) });
const waiting = () => import('./screens/coming-screen').then((module) => ({ default: module.ComingScreen }));

/**
 * The screen of each kind of window, by the `view` value of its address. Each lies in a chunk of its own, so that a
 * recorder window doesn't load the library.
 */
const VIEWS: Record<string, Screen> = {
  main: loadedBy(() => import('./shell/main-window-app').then((module) => ({ default: module.MainWindowApp }))),
  toolbar: {
    ...loadedBy(() =>
      import('../capture/recorder/screen-recorder').then((module) => ({ default: module.ScreenRecorder })),
    ),
    transparent: true,
  },
  'meeting-toolbar': { ...loadedBy(waiting), transparent: true },
  overlay: {
    ...loadedBy(() => import('../capture/recorder/overlay-app').then((module) => ({ default: module.OverlayApp }))),
    transparent: true,
  },
};

/** What this window shows. An unknown or missing `view` is the main window. */
export function viewOf(search: string): Screen {
  const name = new URLSearchParams(search).get('view') ?? '';
  return (Object.hasOwn(VIEWS, name) && VIEWS[name]) || (VIEWS.main as Screen);
}

export function ViewRouter() {
  const { t } = useLocale();
  const [ready, setReady] = useState(hasBridge);
  useEffect(() => (ready ? undefined : waitForBridge(() => setReady(true))), [ready]);

  if (!ready) return <p className="no-bridge">{t('openDesktopApp')}</p>;
  const { screen: Screen } = viewOf(window.location.search);
  return (
    <Suspense>
      <Screen />
    </Suspense>
  );
}
