/** Informs listeners about changes outside React. `watch` has the form that `useSyncExternalStore` needs. */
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
