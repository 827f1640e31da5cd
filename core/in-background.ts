/** Starts work that nobody waits for. Its failure is logged under the given text and disturbs nobody. */
export function inBackground(
  text: string,
  work: () => unknown,
  log: (text: string, error: unknown) => void = console.error,
): void {
  Promise.resolve()
    .then(work)
    .catch((error) => log(text, error));
}
