import type { MessageListeners, RequestHandlers } from '../../core/operation';
import { runProgram } from '../../core/run-program';
import type { Settings } from '../../core/settings-values';
import { userError } from '../../core/user-error';
import type { Platform, PlatformWindow } from '../../platform';
import { applyContentProtection } from '../../platform/content-protection';
import type { captureOperations } from '../operations';
import { createCaptureGrant } from '../sources/capture-grant';
import { probeScreenAccess } from '../sources/capture-sources';
import {
  cameraSettingsUrls,
  microphoneSettingsUrls,
  openMacSettings,
  readMediaStatus,
  screenSettingsUrls,
} from '../sources/media-access';
import { type PromptedInput, runCapturePreflight, type WantedInputs } from '../sources/preflight';
import { captureScreenStill, stillSize } from '../sources/screen-still';
import { createDisplayAwake } from './display-awake';
import { createEscapeKey } from './escape-key';
import { createLiveState, type LiveStateParts } from './live-state';
import { recordingTrayExtras } from './meeting-toolbar';
import { createOpenRecorder, type OpenRecorderParts } from './open-recorder';
import { writeRecorderLog } from './recorder-log';
import { createRecorderGate, promiseWithTimeout } from './recorder-open';
import { createRecorderRelay, type RecorderRelayParts } from './recorder-relay';
import type { CapturePush, RecorderState } from './recorder-state';
import { createRecorderWindows } from './recorder-windows';
import { createRecordingBar } from './recording-bar';

/** A screen that takes longer to give a small picture will not give a recording either. */
const PROBE_LIMIT_MS = 4000;

type Outside = {
  platform: Pick<
    Platform,
    'name' | 'windows' | 'displays' | 'capture' | 'power' | 'shortcuts' | 'notifications' | 'openers' | 'origin'
  >;
  state: RecorderState;
  bridge: { push: CapturePush };
  packaged: boolean;
  settings: () => Settings;
  iconPath: () => string;
  /** What became of the capture's session is told by whoever keeps it. */
  recorderClosed: (how: { unexpectedly: boolean }) => unknown;
} & Pick<
  LiveStateParts,
  'hotkeys' | 'showMainWindow' | 'syncMainRecorderUi' | 'updateTrayMenu' | 'cancelUnstartedCapture'
> &
  Pick<RecorderRelayParts, 'findLiveSession' | 'persistLiveTiming'> &
  Pick<OpenRecorderParts, 'requireUnlocked'>;

/** What a capture means to the other subsystems. */
type Neighbours = { stopPointerWatch: () => void } & Pick<
  LiveStateParts,
  'refreshAdGuard' | 'drainAiQueue' | 'meetingStopped' | 'publishLiveTranscripts' | 'notifyMeetingUpdated'
> &
  Pick<OpenRecorderParts, 'litePipelineEnabled' | 'awaitCaptureReady' | 'openAiSession' | 'startPointerWatch'>;

const NO_NEIGHBOURS: Neighbours = {
  refreshAdGuard: () => {},
  drainAiQueue: async () => {},
  meetingStopped: () => {},
  publishLiveTranscripts: () => {},
  notifyMeetingUpdated: () => {},
  litePipelineEnabled: () => false,
  awaitCaptureReady: async () => ({ ok: true }),
  openAiSession: async () => {
    throw userError('NOT_AVAILABLE', 'This is not available in this version of Tavlo.');
  },
  startPointerWatch: () => {},
  stopPointerWatch: () => {},
};

export type RecorderHubParts = Outside & Partial<Neighbours>;

export type RecorderHub = ReturnType<typeof createRecorderHub>;

/** Everything about the recorder's windows on the main process's side, joined. */
export function createRecorderHub(given: RecorderHubParts) {
  const parts = { ...NO_NEIGHBOURS, ...given };
  const { platform, state, bridge, packaged, hotkeys, updateTrayMenu } = parts;
  const { capture, displays } = platform;
  const hideFromCapture = (window: PlatformWindow, on: boolean) =>
    void applyContentProtection(window, on, { packaged });

  const escapeKey = createEscapeKey(platform.shortcuts, (use) => {
    state.cancelStartEscapeArmed = use === 'cancel-start';
  });
  const displayAwake = createDisplayAwake({ keepDisplayAwake: platform.power.keepDisplayAwake });
  const grant = createCaptureGrant({ platform: platform.name, capture, state });
  const gate = createRecorderGate();

  const recorderGate = {
    begin: () => gate.begin({ recordingLive: state.recordingLive, toolbarOpen: Boolean(state.toolbarWindow) }),
    end() {
      gate.end();
      if (state.recordingLive) return;
      // A cancel that was pressed for this recorder must not hit the next one.
      hotkeys().captureHotkey.reset();
      updateTrayMenu();
    },
    isOpening: gate.isOpening,
  };

  const relay = createRecorderRelay({
    ...parts,
    syncCancelStartEscape: (phase) => live.syncCancelStartEscape(phase),
    applyCaptureHotkeyAction: (intent) => live.applyCaptureHotkeyAction(intent),
    placeOverlay: () => bar.placeOverlay(),
    clearScreen: (on) => bar.clearScreen(on),
    showRecordingBar: () => bar.setRecordingBarVisible(true),
    concealMeetingToolbar: () => windows.concealMeetingToolbarNow(),
  });

  const live = createLiveState({
    ...parts,
    ...relay,
    notifications: platform.notifications,
    displayAwake,
    escapeKey,
    closeRecorderWindows: () => closeRecorderWindows(),
  });

  const bar = createRecordingBar({
    state,
    bridge,
    displays,
    hideFromCapture,
    updateTrayMenu,
    sendRecorderControl: relay.sendRecorderControl,
    armDrawEscape: live.armDrawEscape,
    showMeetingBar: (visible) => windows.showMeetingBar(visible),
  });

  const windows = createRecorderWindows({
    state,
    bridge,
    windows: platform.windows,
    displays,
    origin: platform.origin,
    packaged,
    iconPath: parts.iconPath,
    bar,
    hideFromCapture,
    updateTrayMenu,
    onRecorderLost: () => closeRecorderWindows({ unexpectedly: true }),
    onOverlayClosed: () => live.syncCancelStartEscape(''),
  });

  function closeRecorderWindows({ unexpectedly = false } = {}) {
    state.webcamPreviewOn = false;
    state.meetingToolbarConcealed = false;
    grant.dropGrant();
    live.setRecordingLive(false);
    state.activeRecorderConfig = null;
    state.drawModeOn = false;
    parts.stopPointerWatch();
    live.syncCancelStartEscape('');
    live.armDrawEscape(false);
    windows.closeWindows();
    void parts.recorderClosed({ unexpectedly });
  }

  // --- Permissions --------------------------------------------------------------------------------------------------

  const mediaStatus = (input: PromptedInput) => readMediaStatus(platform.name, input, capture.access);

  async function capturePreflightFor({ mic, webcam }: Partial<WantedInputs> = {}) {
    const found = await runCapturePreflight(
      {
        platform: platform.name,
        readAccess: () => ({
          screen: grant.screenAccess(),
          microphone: mediaStatus('microphone'),
          camera: mediaStatus('camera'),
        }),
        askForAccess: capture.askForAccess,
        probeScreen: () => {
          const probe = probeScreenAccess({ platform: platform.name, list: capture.sources });
          return promiseWithTimeout(probe, PROBE_LIMIT_MS, 'timeout').catch(() => ({ ok: false, reason: 'timeout' }));
        },
      },
      { mic: mic === true, webcam: webcam === true },
    );
    writeRecorderLog(console, 'preflight', {
      result: found.action,
      screen: found.reportedScreen || found.screen,
      microphone: found.reportedMicrophone || found.microphone,
      camera: found.reportedCamera || found.camera,
      probe: found.probe,
    });
    return found;
  }

  const openSettings = (urls: string[]) =>
    openMacSettings(urls, {
      platform: platform.name,
      openAddress: platform.openers.openAddress,
      async runOpen(address) {
        const { status } = await runProgram('open', [address], { limitMs: 5000, expected: 'any' });
        if (status !== 0) throw new Error(`The command "open" ended with ${status}.`);
      },
    });

  const openRecorder = createOpenRecorder({
    ...parts,
    platform: platform.name,
    recorderGate,
    grant,
    windows,
    preflight: capturePreflightFor,
    setRecordingLive: live.setRecordingLive,
    closeRecorderWindows,
  });

  /** What windows ask of the recorder and about it. */
  const requests = {
    openRecorder: (_window, options) => openRecorder(options),
    getRecorderConfig: () => state.activeRecorderConfig,
    getSources: () => grant.getSources(),
    prepareCapture: grant.prepareCapture,

    capturePreflight: (_window, inputs) => capturePreflightFor(inputs ?? state.activeRecorderConfig ?? {}),
    cameraAccess: () => mediaStatus('camera'),
    microphoneAccess: () => mediaStatus('microphone'),
    openScreenSettings: () => openSettings(screenSettingsUrls),
    openCameraSettings: () => openSettings(cameraSettingsUrls),
    openMicrophoneSettings: () => openSettings(microphoneSettingsUrls),

    recordingLive: () => state.recordingLive,
    recordingBarVisible: () => state.recordingBarVisible,
    setRecordingBarVisible: (_window, visible) => bar.setRecordingBarVisible(visible),
    resizeOverlay: (_window, size) => bar.resizeOverlay(size),
    resizeToolbar: (_window, size) => windows.resizeToolbar(size),
    concealMeetingToolbar() {
      if (state.recordingLiveMeeting) parts.meetingStopped();
      return windows.concealMeetingToolbarNow();
    },
    meetingDone: (_window, meeting) => live.meetingDone(meeting),
  } satisfies RequestHandlers<typeof captureOperations, PlatformWindow>;

  /** What the windows of a capture tell each other by way of the main process. */
  const listeners = {
    publishRecorderStatus: relay.recorderStatus,
    sendRecorderControl: (_window, control) => relay.recorderControl(control),
    publishVoiceLevels: (_window, levels) => relay.publishVoiceLevels(levels),
    sendPreview: (_window, picture) => relay.mirrorFrame(picture),
    sendWebcamPreview: (_window, picture) => relay.webcamPreview(picture),
    sendStroke(_window, message) {
      for (const window of [state.toolbarWindow, state.overlayWindow]) bridge.push(window, 'onStroke', message);
    },
    setToolState(_window, tool) {
      for (const window of [state.overlayWindow, state.toolbarWindow]) bridge.push(window, 'onToolState', tool);
    },
    moveOverlayBar: (_window, place) => bar.moveOverlayBar(place),
    setOverlayInteractive: (_window, on) => bar.setOverlayInteractive(on),
    setDrawMode: (_window, on) => bar.setDrawMode(on),
  } satisfies MessageListeners<typeof captureOperations, PlatformWindow>;

  return {
    requests,
    listeners,
    ...relay,
    ...live,
    ...bar,
    ...windows,
    ...grant,
    recorderGate,
    openRecorder,
    closeRecorderWindows,
    capturePreflightFor,

    /** A picture of the screen or window that is being recorded, as large as it is. */
    captureRecordedScreenStill: () =>
      captureScreenStill({
        list: capture.sources,
        platform: platform.name,
        source: { id: state.selectedSourceId ?? '', displayId: state.selectedDisplayId },
        size: stillSize(bar.overlayDisplay()),
      }),

    isMediaRecording: () => hotkeys().isMediaRecording(),
    /** A cancel that was pressed while recording began becomes a stop. */
    mediaStarted: () => live.applyCaptureHotkeyAction(hotkeys().captureHotkey.mediaStarted()),
    /** Tells shortcuts and tray that nothing is recorded, where no window closes that would. */
    refreshControls() {
      void hotkeys().applyGlobalHotkeys();
      updateTrayMenu();
    },

    /** Whether a recorder is open, or about to be. */
    recorderIsUp: () => gate.isOpening() || state.recordingLive || Boolean(state.toolbarWindow),
    /** For the tray. */
    recordingEntries: () =>
      recordingTrayExtras({
        live: state.recordingLive,
        concealed: state.meetingToolbarConcealed,
        barVisible: state.recordingBarVisible,
        paused: state.recordingPaused,
      }),
    /** For the shortcuts. */
    controls: {
      isOpening: gate.isOpening,
      applyCaptureHotkeyAction: live.applyCaptureHotkeyAction,
      setRecordingBarVisible: bar.setRecordingBarVisible,
      sendRecorderControl: relay.sendRecorderControl,
    },
  };
}
