const saves = new Set<() => Promise<unknown>>();

/** The program is about to end, and waits for what is saved now. Answers how to stop listening. */
export function whenTypingEnds(save: () => Promise<unknown>): () => void {
  saves.add(save);
  return () => void saves.delete(save);
}

/** A save that is under way. The program waits for it as well. */
export function untilSaved<Answer>(saving: Promise<Answer>): Promise<Answer> {
  const forget = whenTypingEnds(() => saving);
  saving.then(forget, forget);
  return saving;
}

export const allSaved = () => Promise.allSettled([...saves].map((save) => save()));
