/** Builds whatever changed since the last build. */
export function build(): Promise<void>;
