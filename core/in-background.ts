/** Starts work that nobody waits for. If it fails, the error is only logged, with the given text. */
export function inBackground(
  text: string,
  work: () => unknown,
  log: (text: string, error: unknown) => void = console.error,
): void {
  Promise.resolve()
    .then(work)
    .catch((error) => log(text, error));
}
