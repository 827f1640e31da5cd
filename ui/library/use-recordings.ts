import { useCallback, useEffect, useRef, useState } from 'react';
import { answerTogether } from '../../core/one-after-another';
import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';

/** What the library showed last. It is there at once when the user comes back, while it is read anew. */
let lastShown: RecordingView[] = [];
/** Another user has come. */
export const forgetRecordings = () => {
  lastShown = [];
};
/** One was changed in the editor, or has just been captured. */
export const updateLastShown = (view: RecordingView) => {
  const isKnown = lastShown.some(({ id }) => id === view.id);
  lastShown = isKnown ? lastShown.map((known) => (known.id === view.id ? view : known)) : [view, ...lastShown];
};

/** The recordings of the library, read again whenever something may have changed. */
export function useRecordings(refresh: number) {
  const [recordings, setRecordings] = useState(lastShown);
  useEffect(() => {
    lastShown = recordings;
  }, [recordings]);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  /** Numbers of loads: the last one asked for, and the newest of which the answer is shown. */
  const loads = useRef({ asked: 0, shown: 0 }).current;
  // Of a large library, several lists at once would all come late.
  const [list] = useState(() => answerTogether(() => bridge().listRecordings()));

  const load = useCallback(async () => {
    loads.asked += 1;
    const own = loads.asked;
    setLoading(true);
    const [found, failure] = await list()
      .then((recordings) => [recordings, ''] as const)
      .catch((reason) => [null, errorMessageOr(reason, '')] as const);
    if (own === loads.asked) setLoading(false);
    // News can come faster than a large library is listed: waiting for the last answer would show none of them.
    if (own < loads.shown) return;
    loads.shown = own;
    if (found) setRecordings(found);
    setError(failure);
  }, [loads, list]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step of the counter asks for another load
  useEffect(() => void load(), [load, refresh]);
  // Files can have come into the library folder while the user was in another program.
  useEffect(() => {
    const look = () => void load();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [load]);

  /** Shows what a request has just changed. Answers that were asked for before do not know of it. */
  const change = useCallback(
    (update: (list: RecordingView[]) => RecordingView[]) => {
      setRecordings(update);
      void load();
      loads.shown = loads.asked;
    },
    [load, loads],
  );

  return { recordings, change, loading, error, load };
}
