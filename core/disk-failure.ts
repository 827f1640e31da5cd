import { codeOf, userError } from './user-error';

const FULL = 'There is not enough disk space for this. Make some room and try again.';
const NO_ACCESS = 'Tavlo is not allowed to write to the folder that this belongs in.';
const SENTENCES: Record<string, string> = {
  ENOSPC: FULL,
  EDQUOT: FULL,
  SQLITE_FULL: FULL,
  EACCES: NO_ACCESS,
  EPERM: NO_ACCESS,
  EROFS: 'The folder that this belongs in lies on a drive that can only be read.',
};

/** One of ours has the same code, and that of the system as its cause. */
const isOfSystem = (error: Error) => codeOf(error) !== codeOf(error.cause);

/**
 * The system names files and calls; the user wants to know what to do. Whoever knows more of what was being written gives
 * sentences of its own.
 */
export function explainedDiskFailure(error: unknown, sentences = SENTENCES): unknown {
  const message = error instanceof Error ? error.message : '';
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    const code = codeOf(cause) ?? '';
    const sentence = isOfSystem(cause) && sentences[code];
    // Some pass its words on in a sentence of their own.
    if (sentence && message.includes(cause.message)) return userError(code, sentence, error);
  }
  return error;
}
