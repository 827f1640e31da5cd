import { userError } from '../../core/user-error';

/** How long a part of an opening may take before the user hears of it. */
export const DEFAULT_WAIT_MS = 8000;

export type RecorderGate = ReturnType<typeof createRecorderGate>;

/** Lets one recorder open at a time, whoever asks: the setup dialog, the tray, a shortcut or a meeting that was found. */
export function createRecorderGate() {
  let opening = false;
  return {
    begin({ recordingLive, toolbarOpen }: { recordingLive: boolean; toolbarOpen: boolean }) {
      if (opening || recordingLive || toolbarOpen) {
        return { ok: false, error: userError('RECORDER_BUSY', 'A recording is already starting.') } as const;
      }
      opening = true;
      return { ok: true } as const;
    },
    end() {
      opening = false;
    },
    isOpening: () => opening,
  };
}

/**
 * Gives up waiting after a while. The work itself runs on, so whoever gives up must take care of a result that still
 * arrives: stop its tracks, close its session.
 */
export async function promiseWithTimeout<Value>(work: Promise<Value>, limitMs: number, message: string) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message)), limitMs);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}
