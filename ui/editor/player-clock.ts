import { useSyncExternalStore } from 'react';
import { createWatchers } from '../watchers';

/**
 * Where a player stands, in seconds. It lies outside the page's state, so that the running time draws only what shows it.
 */
export function createPlayerClock() {
  let time = 0;
  const { watch, tell } = createWatchers();
  return {
    time: () => time,
    set(seconds: number) {
      time = seconds;
      tell();
    },
    watch,
  };
}

export type PlayerClock = ReturnType<typeof createPlayerClock>;

export const usePlayerTime = ({ watch, time }: PlayerClock) => useSyncExternalStore(watch, time);

/** What follows from the time; the component is drawn only when that changes. */
export const usePlayerMoment = <Moment extends string | number | boolean>(
  { watch, time }: PlayerClock,
  momentAt: (seconds: number) => Moment,
) => useSyncExternalStore(watch, () => momentAt(time()));
