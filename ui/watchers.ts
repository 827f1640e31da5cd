/** Those who want to know of changes outside React; `watch` is what `useSyncExternalStore` asks for. */
export function createWatchers() {
  const watchers = new Set<() => void>();
  return {
    tell() {
      for (const watcher of watchers) watcher();
    },
    watch(watcher: () => void) {
      watchers.add(watcher);
      return () => {
        watchers.delete(watcher);
      };
    },
  };
}
