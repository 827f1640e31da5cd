/**
 * The program is about to end, and waits for what is saved now. Fields that save when they lose the focus need not ask.
 * Answers how to stop listening.
 */
export function whenTypingEnds(save: () => Promise<unknown>): () => void {
  const listener = ({ detail }: CustomEventInit<Promise<unknown>[]>) => void detail?.push(save());
  window.addEventListener('tavlo-typing-ends', listener as EventListener);
  return () => window.removeEventListener('tavlo-typing-ends', listener as EventListener);
}
