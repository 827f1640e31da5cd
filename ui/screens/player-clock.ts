import { useSyncExternalStore } from 'react';

/**
 * Where a player stands, in seconds. It lies outside the page's state, so that the running time draws only what shows it.
 */
export function createPlayerClock() {
  let time = 0;
  const watchers = new Set<() => void>();
  return {
    time: () => time,
    set(seconds: number) {
      time = seconds;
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

export type PlayerClock = ReturnType<typeof createPlayerClock>;

export const usePlayerTime = ({ watch, time }: PlayerClock) => useSyncExternalStore(watch, time);

/** What follows from the time; the component is drawn only when that changes. */
export const usePlayerMoment = <Moment extends string | number | boolean>(
  { watch, time }: PlayerClock,
  momentAt: (seconds: number) => Moment,
) => useSyncExternalStore(watch, () => momentAt(time()));
