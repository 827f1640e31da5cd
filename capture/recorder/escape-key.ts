import type { Shortcuts } from '../../platform';
import type { RecorderRelay } from './recorder-relay';
import type { RecorderState } from './recorder-state';

type Outside = {
  shortcuts: Pick<Shortcuts, 'register' | 'unregister'>;
  state: Pick<RecorderState, 'recorder'>;
  relay: Pick<RecorderRelay, 'sendRecorderControl'>;
};

type EscapeUse = 'cancel-start' | 'end-drawing';
export type EscapeKey = ReturnType<typeof createEscapeKey>;

const STARTING = ['countdown', 'preparing'];

/**
 * Registers Escape as a system-wide shortcut, but only while a capture needs it, because no other program receives the
 * key meanwhile. It has one use at a time.
 */
export function createEscapeKey({ shortcuts, state, relay }: Outside) {
  let held: { use: EscapeUse } | null = null;

  async function take(use: EscapeUse, pressed: () => void) {
    if (held) return;
    const holding = { use };
    held = holding;
    let accepted = false;
    try {
      accepted = await shortcuts.register('Escape', pressed);
    } catch {
      // Another program has registered Escape; the capture works without it.
    }
    if (!accepted && held === holding) held = null;
  }

  function release(use: EscapeUse) {
    if (held?.use !== use) return;
    held = null;
    try {
      shortcuts.unregister('Escape');
    } catch {
      // Already unregistered.
    }
  }

  return {
    /**
     * Lets Escape cancel a countdown, but not for meetings: they don't need the key, and other programs would lose it.
     */
    syncCancelStartEscape(phase: string) {
      if (STARTING.includes(phase) && !state.recorder?.config.meeting) {
        void take('cancel-start', () => {
          if (STARTING.includes(state.recorder?.status.phase ?? '')) relay.sendRecorderControl('cancel-start');
        });
      } else release('cancel-start');
    },

    armDrawEscape(on: boolean) {
      if (on) void take('end-drawing', () => relay.sendRecorderControl('draw', { on: false }));
      else release('end-drawing');
    },
  };
}
