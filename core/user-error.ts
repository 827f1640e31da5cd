export type UserError = Error & { code: string; status?: number };

/** An error whose message is a whole sentence for the user; callers branch on `code`, never on the sentence. */
export function userError(code: string, sentence: string, cause?: unknown): UserError {
  const error = Object.assign(new Error(sentence, cause === undefined ? undefined : { cause }), { code });
  return Object.defineProperty(error, Symbol.for('nodejs.util.inspect.custom'), { value: inLog });
}

/**
 * How Node writes this error into the log. A failure from outside, such as a missing network, has a code and takes one
 * line. A bug in Tavlo gets its stack.
 */
function inLog(this: UserError, _depth: number, options: object, inspect: (error: Error, options: object) => string) {
  const reasons: string[] = [];
  let error: unknown = this;
  for (; error instanceof Error; error = error.cause) {
    reasons.push(error.message || String(codeOf(error)));
    if (error.cause === undefined) break;
  }
  const isOutside = codeOf(error) && !(error instanceof TypeError);
  return isOutside ? reasons.join(' <- ') : inspect(this, { ...options, customInspect: false });
}

/** Whether Node has refused a server's certificate. Many people who host a server sign its certificate themselves. */
export const isCertificateError = (error: unknown) => /CERT|VERIFY_LEAF/.test(codeOf(error) ?? '');

/** Returns the code of anything that was thrown, if it has one. */
export function codeOf(error: unknown): string | undefined {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === 'string' ? code : undefined;
}
