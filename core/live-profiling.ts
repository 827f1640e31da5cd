/** Whether to log the details of live transcription and of writing notes, including private texts. */
export const isProfilingLive = (environment: Record<string, string | undefined> = process.env) =>
  ['1', 'true', 'yes'].includes(environment.TAVLO_LIVE_PROFILE?.toLowerCase() ?? '');
