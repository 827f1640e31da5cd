import type { CaptureSourceView } from '../../capture/sources/capture-sources';
import { picture, SAMPLES } from './samples';
import type { standInBridge } from './stand-in-bridge';

const SCREENS = ['Screen 1', 'Screen 2'];
const APPLICATIONS = ['Sketchbook', 'Terminal', 'Release notes - Mail', 'Ledger'];

const screen = (name: string, i: number): CaptureSourceView => ({
  id: `screen:${i}:0`,
  name,
  displayId: String(i),
  kind: 'screen',
  thumbnail: picture(i + 2),
});

const window = (i: number): CaptureSourceView => ({
  id: `window:${i}:0`,
  name: `${SAMPLES[i % SAMPLES.length]?.title} - ${APPLICATIONS[i % APPLICATIONS.length]}`,
  displayId: '',
  kind: 'window',
  thumbnail: i % 9 === 7 ? '' : picture(i),
});

/** Adds two screens, some windows and a recorder that starts at once to the simulated main process. */
export function offerCaptures({ answers, push }: ReturnType<typeof standInBridge>, windows: number) {
  Object.assign(answers, {
    getSources: {
      sources: [...SCREENS.map(screen), ...Array.from({ length: windows }, (_, i) => window(i))],
      screenAccess: 'granted',
      screenMessage: '',
    },
    cameraAccess: 'granted',
    microphoneAccess: 'granted',
    capturedNow: null,
    endCapture: null,
    openRecorder: () => {
      push('onRecordingLive', true, { video: true, meeting: false });
      return true;
    },
    sendRecorderControl: (action: string) => action === 'stop' && push('onRecordingFinished', null),
  });
}
