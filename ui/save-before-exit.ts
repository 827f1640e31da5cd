const saves = new Set<() => Promise<unknown>>();

/** Calls `save` when the program is about to end, which then waits for it. Returns a function that undoes this. */
export function saveBeforeExit(save: () => Promise<unknown>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** Makes a program that is about to end wait for a save that is already running. */
export function delayExitUntilSaved<Answer>(saving: Promise<Answer>): Promise<Answer> {
  const forget = saveBeforeExit(() => saving);
  saving.then(forget, forget);
  return saving;
}

export const allSaved = () => Promise.allSettled([...saves].map((save) => save()));
