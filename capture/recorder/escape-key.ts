import type { Shortcuts } from '../../platform';

export type EscapeUse = 'cancel-start' | 'end-drawing';
export type EscapeKey = ReturnType<typeof createEscapeKey>;

/**
 * Escape for the whole system, taken only for as long as it means something to a capture: to every other program it is
 * gone meanwhile. It has one use at a time.
 */
export function createEscapeKey(
  shortcuts: Pick<Shortcuts, 'register' | 'unregister'>,
  onChange: (use: EscapeUse | null) => void = () => {},
) {
  let held: { use: EscapeUse } | null = null;

  function hold(next: typeof held) {
    held = next;
    onChange(next?.use ?? null);
  }

  return {
    async take(use: EscapeUse, pressed: () => void) {
      if (held) return;
      const holding = { use };
      hold(holding);
      let accepted = false;
      try {
        accepted = await shortcuts.register('Escape', pressed);
      } catch {
        // Another program has it; the capture goes on without.
      }
      if (!accepted && held === holding) hold(null);
    },
    release(use: EscapeUse) {
      if (held?.use !== use) return;
      hold(null);
      try {
        shortcuts.unregister('Escape');
      } catch {
        // Already gone.
      }
    },
  };
}
