import { useCallback, useEffect, useRef, useState } from 'react';
import type { RecordingView } from '../../library/recording-view';
import { bridge } from '../bridge';
import { errorMessageOr } from '../error-text';

/** The recordings of the library, read again whenever something may have changed. */
export function useRecordings(refresh: number) {
  const [recordings, setRecordings] = useState<RecordingView[]>([]);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const loads = useRef({ isRunning: false, isWanted: false, isOutdated: false }).current;

  /** One after the other: of a large library, several lists at once would all come late. */
  const load = useCallback(async () => {
    loads.isWanted = true;
    if (loads.isRunning) return;
    loads.isRunning = true;
    setLoading(true);
    while (loads.isWanted) {
      Object.assign(loads, { isWanted: false, isOutdated: false });
      const [found, failure] = await bridge()
        .listRecordings()
        .then((list) => [list, ''] as const)
        .catch((reason) => [null, errorMessageOr(reason, '')] as const);
      if (loads.isOutdated) continue;
      if (found) setRecordings(found);
      setError(failure);
    }
    loads.isRunning = false;
    setLoading(false);
  }, [loads]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every step of the counter asks for another load
  useEffect(() => void load(), [load, refresh]);
  // Files can have come into the library folder while the user was in another program.
  useEffect(() => {
    const look = () => void load();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [load]);

  /** Shows what a request has just changed. An answer that was asked for before does not know of it. */
  const change = useCallback(
    (update: (list: RecordingView[]) => RecordingView[]) => {
      setRecordings(update);
      loads.isOutdated = true;
      void load();
    },
    [load, loads],
  );

  return { recordings, change, loading, error, load };
}
