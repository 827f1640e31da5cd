import { createRoot } from 'react-dom/client';
import { ignoreStrayClicks } from '../double-clicks';
import { rememberShownAround } from '../first-steps';
import { LocaleProvider } from '../locale';
import { OverlayApp } from '../recorder/overlay-app';
import { MainWindowApp } from '../shell/main-window-app';
import '../styles/index.css';
import { applyDarkMode } from '../theme';
import { Controls, Recorder } from './kit-controls';
import { standInBridge } from './stand-in-bridge';
import { offerCaptures } from './stand-in-capture';
import { fillLibrary } from './stand-in-library';
import { holdMeetings } from './stand-in-meetings';
import { downloadModels } from './stand-in-models';
import { transcribeRecordings } from './stand-in-transcripts';
import { Widgets } from './widgets';

/**
 * The main window without the program behind it, for people and tests: on the development server, with
 * `?theme=dark&lang=ar&first-steps` as wanted. Its library holds samples: `&recordings=10000`, `&meetings=2000`,
 * `&windows=60` to choose from before a recording, and `&paragraphs=3000` in their transcripts.
 *
 * Its main process is `standIn` at the console: set `standIn.answers.accountStatus`, call
 * `standIn.push('onRecordingLive', true, { meeting: true })`, read `standIn.requests`.
 *
 * `?show=controls` and `?show=recorder` have every control of the kit, `?show=widgets` the players and tags that several
 * screens share; `&media=` names the folder of their files. `?show=overlay` is what lies over the screen in a recording.
 */
const query = new URLSearchParams(window.location.search);
const sampleCount = (name: string, usual: number) => Number(query.get(name) ?? usual);

const standIn = standInBridge();
fillLibrary(standIn, sampleCount('recordings', 24));
offerCaptures(standIn, sampleCount('windows', 5));
transcribeRecordings(standIn, sampleCount('paragraphs', 40));
holdMeetings(standIn, sampleCount('meetings', 12));
downloadModels(standIn);
// A test that opens the page may have prepared answers.
Object.assign(standIn.answers, (window as { answers?: object }).answers);
Object.assign(window, { standIn, murri: standIn.murri });

const shown = {
  controls: <Controls />,
  recorder: <Recorder />,
  overlay: <OverlayApp />,
  widgets: <Widgets mediaFolder={query.get('media') ?? ''} />,
}[query.get('show') ?? ''];

if (!query.has('first-steps')) rememberShownAround(['amira']);
localStorage.setItem('tavlo.locale', query.get('lang') ?? 'en');
ignoreStrayClicks();
applyDarkMode(query.get('theme') === 'dark');
createRoot(document.getElementById('root') as HTMLElement).render(
  <LocaleProvider>{shown ?? <MainWindowApp />}</LocaleProvider>,
);
