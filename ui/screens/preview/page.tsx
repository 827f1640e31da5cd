import { createRoot } from 'react-dom/client';
import { rememberShownAround } from '../../first-steps';
import { LocaleProvider } from '../../locale';
import { MainWindowApp } from '../../shell/main-window-app';
import { standInBridge } from '../../shell/preview/stand-in-bridge';
import '../../styles/index.css';
import { applyDarkMode } from '../../theme';
import { offerCaptures } from './stand-in-capture';
import { fillLibrary } from './stand-in-library';
import { Widgets } from './widgets';

/**
 * The real screens in the real main window, on a library of samples: `?recordings=10000&theme=dark&lang=ar` as wanted,
 * and `&windows=60` to choose from before a recording.
 * With `?widgets` it shows the players and tags that several screens share; `&media=` names the folder of their files.
 */
const query = new URLSearchParams(window.location.search);
const standIn = standInBridge();
fillLibrary(standIn, Number(query.get('recordings') ?? 24));
offerCaptures(standIn, Number(query.get('windows') ?? 5));
// A test that opens the page may have prepared answers.
Object.assign(standIn.answers, (window as { answers?: object }).answers);
Object.assign(window, { standIn, murri: standIn.murri });

rememberShownAround(['amira']);
localStorage.setItem('tavlo.locale', query.get('lang') ?? 'en');
applyDarkMode(query.get('theme') === 'dark');
createRoot(document.getElementById('root') as HTMLElement).render(
  <LocaleProvider>
    {query.has('widgets') ? <Widgets mediaFolder={query.get('media') ?? ''} /> : <MainWindowApp />}
  </LocaleProvider>,
);
