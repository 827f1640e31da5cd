import { useState } from 'react';
import { errorMessageOr } from './error-text';
import { showSnack } from './kit';

/** Runs one action at a time: clicks meanwhile do nothing, and a toast shows a failure. */
export function useAction(otherwise = '') {
  const [busy, setBusy] = useState(false);
  const run = async (work: () => Promise<unknown>) => {
    if (busy) return;
    setBusy(true);
    try {
      await work();
    } catch (error) {
      const sentence = errorMessageOr(error, otherwise);
      if (sentence) showSnack(sentence);
    } finally {
      setBusy(false);
    }
  };
  return [run, busy] as const;
}
