import { MainWindowApp } from '../shell/main-window-app';
import { openPreview } from './open-preview';
import { sampleScreens } from './sample-screens';

/** The main window around simple pages. */
openPreview({
  query: new URLSearchParams(window.location.search),
  content: <MainWindowApp screens={sampleScreens} />,
});
