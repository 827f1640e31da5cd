import { useEffect, useState } from 'react';
import { coalesceCalls } from '../../core/serial-queue';
import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';
import { useAnswer } from '../use-answer';

/** The recordings that the library showed last. They appear at once when the user returns, while the list reloads. */
let lastShown: RecordingView[] | null = null;
/** Called when another user signs in. */
export const forgetRecordings = () => {
  lastShown = null;
};
/** Called after a recording was changed in the editor or has just been captured. */
export const updateLastShown = (view: RecordingView) => {
  if (lastShown?.some(({ id }) => id === view.id))
    lastShown = lastShown.map((known) => (known.id === view.id ? view : known));
  else lastShown = [view, ...(lastShown ?? [])];
};

/** The recording that the user saw last: selected in the list, or open in the editor. */
let lastSeenId = '';
export const rememberSeen = (id: string) => {
  lastSeenId = id;
};
export const lastSeenIn = (recordings: RecordingView[]) => recordings.find(({ id }) => id === lastSeenId) ?? null;

const NONE: RecordingView[] = [];

/** Returns the recordings of the library, and loads them again whenever something may have changed. */
export function useRecordings(refresh: number) {
  // Listing a large library takes long, and several requests at once would slow each other down.
  const [list] = useState(() => coalesceCalls(() => bridge().listRecordings()));
  const [shown, setShown, load, failure] = useAnswer(lastShown, list, [refresh], { meanwhile: true });
  useEffect(() => {
    lastShown = shown;
  }, [shown]);
  // Files may have been added to the library folder while the user was in another program.
  useEffect(() => {
    window.addEventListener('focus', load);
    return () => window.removeEventListener('focus', load);
  }, [load]);

  /** Shows the effect of a change at once, and loads the list again. */
  const change = (update: (list: RecordingView[]) => RecordingView[]) => {
    setShown((list) => update(list ?? []));
    void load();
  };

  const error = failure ? errorMessageOr(failure, '') : '';
  return { recordings: shown ?? NONE, change, loading: !shown && !failure, error, load };
}
