/**
 * Tests wait at least this long for an expected result. They continue as soon as it is there, so this limit only ends
 * tests that have failed. On a busy machine, the program alone can take half a minute to start.
 */
export const PATIENCE_MS = 45_000;
/** The same limit for what the local speech tools and language model write. */
export const WRITTEN_WITHIN_MS = 300_000;
