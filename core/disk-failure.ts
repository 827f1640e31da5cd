import { codeOf, userError } from './user-error';

export const DISK_FULL = 'There is not enough disk space for this. Make some room and try again.';
const NO_ACCESS = 'Tavlo is not allowed to write to the folder for this.';
const SENTENCES: Record<string, string> = {
  ENOSPC: DISK_FULL,
  EDQUOT: DISK_FULL,
  SQLITE_FULL: DISK_FULL,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: 'The folder for this is on a read-only drive.',
};

/** Whether the error comes from the system or the database. One made by `userError` has the same code as its cause. */
const isOfSystem = (error: Error) => codeOf(error) !== codeOf(error.cause);

/**
 * Replaces the message of a disk error, which names files and system calls, with a sentence that tells the user what to
 * do. Callers that know more about what was being written can pass sentences of their own.
 */
export function explainedDiskFailure(error: unknown, sentences = SENTENCES): unknown {
  const message = error instanceof Error ? error.message : '';
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const code = codeOf(cause) ?? '';
    const sentence = isOfSystem(cause) && sentences[code];
    // Only a message that shows the system's own words is replaced. Some errors quote them in a longer sentence.
    if (sentence && message.includes(cause.message)) return userError(code, sentence, error);
  }
  return error;
}
