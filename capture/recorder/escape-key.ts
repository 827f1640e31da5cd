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
 * Escape for the whole system, taken only for as long as it means something to a capture: to every other program it is
 * gone meanwhile. It has one use at a time.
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
      // Another program has it; the capture goes on without.
    }
    if (!accepted && held === holding) held = null;
  }

  function release(use: EscapeUse) {
    if (held?.use !== use) return;
    held = null;
    try {
      shortcuts.unregister('Escape');
    } catch {
      // Already gone.
    }
  }

  return {
    /** Escape calls a countdown off. A meeting has no use for it, and would keep the key from every other program. */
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
