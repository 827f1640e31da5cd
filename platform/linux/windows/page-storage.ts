import type { PlatformWindow } from '../../index';
import type { DevToolsEvent } from '../browser/devtools-pipe';

/**
 * All windows share what pages keep in their local storage. Pages in the shared browser have the same storage anyway. A
 * page in its own browser starts with a copy, and its changes are copied back.
 */
export function createPageStorage() {
  const sharing = new Set<PlatformWindow>();
  const inOneOfThem = <Value>(expression: string): Promise<Value | undefined> => {
    const [window] = sharing;
    return window ? window.evaluate<Value>(expression).catch(() => undefined) : Promise.resolve(undefined);
  };

  return {
    add: (window: PlatformWindow) => void sharing.add(window),
    remove: (window: PlatformWindow) => void sharing.delete(window),

    /** Returns a script that fills the storage of a page in its own browser. */
    async copyScript(): Promise<string> {
      const entries = (await inOneOfThem<[string, string][]>('Object.entries(localStorage)')) ?? [];
      return `for (const [key, value] of ${JSON.stringify(entries)}) localStorage.setItem(key, value);`;
    },

    heard({ method, params }: DevToolsEvent) {
      if (!method.startsWith('DOMStorage.domStorageItem') || method.endsWith('Cleared')) return;
      const { key, newValue } = params as { key: string; newValue?: string };
      const [name, value] = [key, newValue].map((text) => JSON.stringify(text));
      void inOneOfThem(`localStorage.${newValue === undefined ? `removeItem(${name})` : `setItem(${name}, ${value})`}`);
    },
  };
}

export type PageStorage = ReturnType<typeof createPageStorage>;
