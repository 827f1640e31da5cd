export type UserError = Error & { code: string; status?: number };

/** An error whose message is a whole sentence for the user; callers branch on `code`, never on the sentence. */
export function userError(code: string, sentence: string, cause?: unknown): UserError {
  return Object.assign(new Error(sentence, cause === undefined ? undefined : { cause }), { code });
}

/** What callers branch on; of whatever was thrown. */
export function codeOf(error: unknown): string | undefined {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === 'string' ? code : undefined;
}
