/** A stored or received count as a number that can be trusted; anything else counts as none. */
export function parseCompletedCaptures(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.floor(value) : 0;
}

/** Captures are only ever added, so of two counts the larger one has seen more. */
export function mergeCompletedCaptures(here: unknown, atService: unknown): number {
  return Math.max(parseCompletedCaptures(here), parseCompletedCaptures(atService));
}
