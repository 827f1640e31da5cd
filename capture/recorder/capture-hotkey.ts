/** The recorder's state, as far as the quick-capture shortcut depends on it. */
export type CaptureHotkeyState = {
  mediaRecording: boolean;
  /** The recorder's windows are up. */
  windowsLive: boolean;
  /** A recorder is about to open its windows. */
  opening: boolean;
  paused: boolean;
};

export type CaptureIntent = 'start' | 'cancel' | 'stop';

/** Returns what pressing the shortcut does in this state. */
function captureHotkeyIntent({ mediaRecording, paused, windowsLive, opening }: CaptureHotkeyState) {
  if (mediaRecording || paused) return 'stop';
  return windowsLive || opening ? 'cancel' : 'start';
}

type CaptureHotkeyController = ReturnType<typeof createCaptureHotkeyController>;

/** The part of the system-wide shortcuts that the recorder uses. */
export type RecorderHotkeys = {
  captureHotkey: CaptureHotkeyController;
  /** Updates the registered shortcuts. Call this when a recording begins or ends, because that changes them. */
  applyGlobalHotkeys: () => Promise<unknown>;
};

/**
 * Opening a recorder takes a while, and a press in that time must neither get lost nor count twice. The controller
 * remembers a cancel until it can be carried out: when the windows have opened, or, if recording has begun in the
 * meantime, as a stop.
 */
export function createCaptureHotkeyController() {
  /** What a press has asked for since the recorder began to open. */
  let settled: 'cancel' | 'stop' | null = null;
  return {
    /** Returns what to do now. Null if an earlier press has already asked for it. */
    press(state: CaptureHotkeyState): CaptureIntent | null {
      const intent = captureHotkeyIntent(state);
      if (intent === 'start') return intent;
      if (intent === 'cancel' && settled) return null;
      settled = intent;
      return intent;
    },
    /** Call this when the windows have opened. Returns `cancel` if the user has pressed the shortcut meanwhile. */
    windowsOpened: () => (settled === 'cancel' ? settled : null),
    /** Call this when the recording has begun. Returns `stop`, once, if the user had asked to cancel it. */
    mediaStarted() {
      if (settled !== 'cancel') return null;
      settled = 'stop';
      return settled;
    },
    /** Call this when the recording is over, or when a recorder failed to open. */
    reset() {
      settled = null;
    },
    settled: () => settled,
  };
}
