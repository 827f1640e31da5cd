const saves = new Set<() => Promise<unknown>>();
const running = new Set<Promise<unknown>>();

/** Calls `save` when the program is about to end, which then waits for it. Returns a function that undoes this. */
export function saveBeforeExit(save: () => Promise<unknown>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** Makes a program that is about to end wait for a save that is already running. */
export function delayExitUntilSaved<Answer>(saving: Promise<Answer>): Promise<Answer> {
  const forget = saveBeforeExit(() => saving);
  running.add(saving);
  const end = () => {
    running.delete(saving);
    forget();
  };
  saving.then(end, end);
  return saving;
}

/**
 * Waits until everything is saved that the user has changed before this click, so that others don't get an older text.
 * Some texts are only saved after the click that takes the focus away from them.
 */
export async function changesSaved(): Promise<void> {
  await new Promise((clicked) => setTimeout(clicked));
  await Promise.allSettled(running);
}

export const allSaved = () => Promise.allSettled([...saves].map((save) => save()));
