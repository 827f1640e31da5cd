/** What the recorder is doing, as far as the quick-capture shortcut has to know. */
export type CaptureHotkeyState = {
  mediaRecording: boolean;
  /** The recorder's windows are up. */
  windowsLive: boolean;
  /** A recorder is about to open its windows. */
  opening: boolean;
  paused: boolean;
};

export type CaptureIntent = 'start' | 'cancel' | 'stop';

/** What one press means now. */
function captureHotkeyIntent({ mediaRecording, paused, windowsLive, opening }: CaptureHotkeyState) {
  if (mediaRecording || paused) return 'stop';
  return windowsLive || opening ? 'cancel' : 'start';
}

type CaptureHotkeyController = ReturnType<typeof createCaptureHotkeyController>;

/** What the recorder needs of the system-wide shortcuts. */
export type RecorderHotkeys = {
  captureHotkey: CaptureHotkeyController;
  /** Call after whatever changes the shortcuts: a recording that begins or ends. */
  applyGlobalHotkeys: () => Promise<unknown>;
};

/**
 * Opening a recorder takes a while, and a press in that time must neither get lost nor count twice. The controller
 * remembers a cancel until it can be carried out: when the windows have opened, or, if recording has begun in the
 * meantime, as a stop.
 */
export function createCaptureHotkeyController() {
  let settled: 'cancel' | 'stop' | null = null;
  return {
    press(state: CaptureHotkeyState): CaptureIntent | null {
      const intent = captureHotkeyIntent(state);
      if (intent === 'start') return intent;
      if (intent === 'cancel' && settled) return null;
      settled = intent;
      return intent;
    },
    windowsOpened: () => (settled === 'cancel' ? settled : null),
    mediaStarted() {
      if (settled !== 'cancel') return null;
      settled = 'stop';
      return settled;
    },
    /** The recording is over, or a recorder that was opening never came up. */
    reset() {
      settled = null;
    },
    settled: () => settled,
  };
}
