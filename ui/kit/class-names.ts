/** Joins style classes by single spaces and leaves the empty ones out. */
export function classNames(...names: (string | false | null | undefined)[]) {
  return names.filter(Boolean).join(' ');
}
