import { useSyncExternalStore } from 'react';
import { createWatchers } from '../watchers';

/** The current time of a player, in seconds. It isn't React state, so that each step only renders what shows it. */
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

/** Returns a value that depends on the time. The component only renders again when this value changes. */
export const usePlayerMoment = <Moment extends string | number | boolean>(
  { watch, time }: PlayerClock,
  momentAt: (seconds: number) => Moment,
) => useSyncExternalStore(watch, () => momentAt(time()));
